import { Children, Fragment, isValidElement, type ReactNode } from 'react'

interface Option {
  value: string
  label: ReactNode
  text: string
  disabled: boolean
}

/** The words of display content. */
function nodeText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content)
  if (Array.isArray(content)) return content.map(nodeText).join('')
  return isValidElement<{ children?: ReactNode }>(content) ? nodeText(content.props.children) : ''
}

/** The `option` elements among the children, fragments opened. */
export function collectOptions(children: ReactNode): Option[] {
  return Children.toArray(children).flatMap((child) => {
    if (!isValidElement<OptionProps>(child)) return []
    const { value, disabled, children: label } = child.props
    if (child.type === Fragment) return collectOptions(label)
    if (child.type !== 'option') return []
    const text = nodeText(label)
    return [{ value: value == null ? text : String(value), label, text, disabled: Boolean(disabled) }]
  })
}

interface OptionProps {
  value?: string | number
  disabled?: boolean
  children?: ReactNode
}

/** The next option that can be chosen, going round once; the present one when there is none. */
export function nextEnabled(options: Option[], from: number, step: 1 | -1) {
  for (let i = 1; i <= options.length; i++) {
    const at = (from + step * i + options.length * 2) % options.length
    if (!options[at]!.disabled) return at
  }
  return from
}

const SEARCH_PAUSE_MS = 700

/** Letters typed one after the other look for a text that begins with them. */
export function createTypeAhead() {
  let search = ''
  let lastAt = Number.NEGATIVE_INFINITY
  return (options: Option[], key: string, now: number) => {
    search = now - lastAt < SEARCH_PAUSE_MS ? search + key.toLowerCase() : key.toLowerCase()
    lastAt = now
    return options.findIndex((o) => !o.disabled && o.text.trim().toLowerCase().startsWith(search))
  }
}
