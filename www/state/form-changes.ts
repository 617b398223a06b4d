/**
 * Saves what somebody has changed in a form since it was opened. The rest may have been changed meanwhile, at home or at
 * another till, and stays. Answers null when there is nothing to save.
 */
export function saveChanges<T extends object, Answer>(
  form: T,
  opened: { [Name in keyof T]?: unknown },
  save: (changes: Partial<T>) => Promise<Answer>,
): Promise<Answer> | null {
  const changes = Object.entries(form).filter(([name, value]) => value !== opened[name as keyof T])
  return changes.length ? save(Object.fromEntries(changes) as Partial<T>) : null
}
