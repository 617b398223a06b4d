/*
 * A button that opens a list in a popover and works with or without a value from the parent. The
 * option children are read into an array, and the chosen, marked and tapped entries are positions
 * in it. Keys and pointer move the mark; choose turns a position into a change. One key handler
 * serves both the button and the list, wherever the focus is.
 */
import { Check, ChevronDown } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, useId, useRef, useState } from 'react'
import { type ChangeHandler, emitChange } from './change-event'
import { mergeClassNames } from './class-names'
import { FIELD } from './field'
import { collectOptions, createTypeAhead, nextEnabled } from './options'
import { Popover } from './popover'

interface TouchSelectProps extends Omit<ComponentProps<'button'>, 'value' | 'defaultValue' | 'onChange'> {
  value?: string | number | null
  defaultValue?: string | number
  onChange?: ChangeHandler
}

/** A drop-down for fingers, fed by ordinary `option` elements. */
export function TouchSelect(props: TouchSelectProps) {
  const { value, defaultValue, onChange, children, className, name, ...rest } = props
  const options = collectOptions(children)
  // Null counts as given: the parent is in charge and nothing is chosen. Only undefined leaves the
  // choice to this component.
  const given = value !== undefined
  const [own, setOwn] = useState(() => String(defaultValue ?? options[0]?.value ?? ''))
  // Compared as strings, so a value of 5 finds the option '5'.
  const current = given ? String(value ?? '') : own
  const chosen = options.findIndex((option) => option.value === current)
  // A given value that matches no option leaves the button blank; without one the first option is
  // shown.
  const shown = options[chosen] ?? (given ? undefined : options[0])

  const button = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const listId = useId()
  const [open, setOpen] = useState(false)
  const [marked, setMarked] = useState(0)
  // Created once and kept, because it remembers the letters typed so far.
  const [typeAhead] = useState(createTypeAhead)

  const mark = (at: number) => {
    setMarked(at)
    // A frame later, since on opening the list isn't drawn yet.
    requestAnimationFrame(() => list.current?.children[at]?.scrollIntoView({ block: 'nearest' }))
  }
  const show = () => {
    setOpen(true)
    // Nothing chosen is -1, which marks the first entry.
    mark(Math.max(0, chosen))
  }
  const choose = (at: number) => {
    const option = options[at]
    // Home, End and the pointer can mark a disabled option, so it is refused here.
    if (!option || option.disabled) return
    setOpen(false)
    button.current?.focus()
    // Choosing the same option again closes the list but reports no change.
    if (option.value === current) return
    if (!given) setOwn(option.value)
    emitChange(onChange, option.value, name)
  }

  const steer = (event: KeyboardEvent) => {
    if (rest.disabled) return
    const { key } = event
    const opens = key === 'ArrowDown' || key === 'ArrowUp' || key === 'Enter' || key === ' '
    // The key that opens the list does nothing more: ArrowDown shows the current choice and
    // doesn't move on from it.
    if (!open) {
      if (!opens) return
      show()
    } else if (key === 'ArrowDown') mark(nextEnabled(options, marked, 1))
    else if (key === 'ArrowUp') mark(nextEnabled(options, marked, -1))
    else if (key === 'Home') mark(0)
    else if (key === 'End') mark(options.length - 1)
    else if (key === 'Enter' || key === ' ') choose(marked)
    else if (key === 'Tab') return setOpen(false)
    else if (key.length === 1) {
      // A space never gets here, as it chooses the marked option above.
      const found = typeAhead(options, key, event.timeStamp)
      if (found >= 0) mark(found)
    } else return
    // Reached only by keys that were used; Tab and Escape go on to the browser and to whoever else
    // listens. For Enter this also holds back the button's click, which would close the list just
    // opened.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <button
        type="button"
        {...rest}
        ref={button}
        name={name}
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        className={mergeClassNames(FIELD, 'flex items-center gap-2 text-left', className)}
        onClick={() => (open ? setOpen(false) : show())}
        onKeyDown={steer}
      >
        <span className="min-w-0 flex-1 truncate">{shown?.label}</span>
        <ChevronDown
          className={mergeClassNames(
            'size-4 shrink-0 text-muted-foreground transition-transform',
            open && 'rotate-180',
          )}
        />
      </button>
      <Popover
        anchorRef={button}
        open={open}
        onClose={() => setOpen(false)}
        label={rest['aria-label'] ?? rest.title ?? ''}
      >
        <div ref={list} id={listId} role="listbox" tabIndex={-1} onKeyDown={steer}>
          {options.map((option, at) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the list hears the keys.
            // biome-ignore lint/a11y/useFocusableInteractive: the focus stays on the button.
            <div
              key={option.value}
              role="option"
              aria-selected={at === chosen}
              aria-disabled={option.disabled}
              onPointerMove={() => setMarked(at)}
              onClick={() => choose(at)}
              className={mergeClassNames(
                'flex min-h-touch cursor-pointer items-center gap-3 rounded-lg px-3 py-2 text-sm',
                at === marked && 'bg-accent',
                at === chosen && 'font-semibold text-primary-ink',
                option.disabled && 'cursor-default opacity-40',
              )}
            >
              <span className="min-w-0 flex-1">{option.label}</span>
              <Check className={mergeClassNames('size-4 shrink-0', at !== chosen && 'invisible')} />
            </div>
          ))}
        </div>
      </Popover>
    </>
  )
}
