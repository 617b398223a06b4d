/** What is stored when its field is left must not go with the dialog that a press outside closes. */
export function leaveField() {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
