/*
 * Form fields for a date and a time that look like text fields but are buttons opening a picker in
 * a modal sheet. Both share one button and keep just the open state themselves; the value belongs
 * to the parent. A choice goes back through `emitChange` in the shape of an ordinary field's
 * event, so form handlers need no special case.
 */
import { formatHm, formatYmdLocal, parseHm } from '@zoltpos/pos-core/calendar'
import { CalendarDays, Clock } from 'lucide-react'
import { type ComponentProps, type ReactNode, type RefObject, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { type ChangeHandler, emitChange } from './change-event'
import { mergeClassNames } from './class-names'
import { DatePicker } from './date-picker'
import { FIELD } from './field'
import { ModalSheet } from './modal-sheet'
import { TimePicker } from './time-picker'

/**
 * The button's own `value` and `onChange` are taken out, because the fields give these names other
 * types.
 */
type ButtonProps = Omit<ComponentProps<'button'>, 'value' | 'onChange'>

interface PickerFieldButtonProps {
  anchor: RefObject<HTMLButtonElement | null>
  open: boolean
  setOpen: (open: boolean) => void
  text: string
  placeholder: string
  icon: ReactNode
  props: ButtonProps
}

/** What stands in the form; a press opens the picker. */
function PickerFieldButton(field: PickerFieldButtonProps) {
  // `props` is spread before the ref and the handlers, so a caller's `onClick` or `onKeyDown`
  // can't replace those that open the picker.
  const { anchor, open, setOpen, text, placeholder, icon, props } = field
  return (
    <button
      type="button"
      {...props}
      ref={anchor}
      aria-haspopup="dialog"
      aria-expanded={open}
      onClick={() => setOpen(!open)}
      onKeyDown={(event) => {
        // Arrow down opens a closed picker, and its default is cancelled so that the page doesn't
        // scroll. Enter and Space need no code, as a native button turns them into a click.
        if (event.key !== 'ArrowDown' || open) return
        event.preventDefault()
        setOpen(true)
      }}
      className={mergeClassNames(FIELD, 'flex items-center gap-2 text-left tabular-nums', props.className)}
    >
      <span className={mergeClassNames('min-w-0 flex-1 truncate', !text && 'text-muted-foreground')}>
        {text || placeholder}
      </span>
      {icon}
    </button>
  )
}

interface FieldProps extends ButtonProps {
  value?: string | null
  onChange?: ChangeHandler
  name?: string
  placeholder?: string
}

/**
 * `min` and `max` go to the picker, which disables the days outside them; `required` takes away
 * its clear button.
 */
interface DateFieldProps extends FieldProps {
  min?: string
  max?: string
  required?: boolean
}

export function DateField({ value, onChange, min, max, required, placeholder, ...props }: DateFieldProps) {
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)
  const anchor = useRef<HTMLButtonElement>(null)
  // Closes the sheet and returns the focus to the field before reporting. Picking the date that is
  // already set closes too, but emits no change.
  const pick = (date: string) => {
    setOpen(false)
    anchor.current?.focus()
    // `name` stays in `props`, so it reaches the button as well as the event, where a handler can
    // tell fields apart by it.
    if (date !== value) emitChange(onChange, date, props.name)
  }
  return (
    <>
      <PickerFieldButton
        anchor={anchor}
        open={open}
        setOpen={setOpen}
        text={formatYmdLocal(value, dateLocale())}
        placeholder={placeholder ?? t('ui.choose_date')}
        icon={<CalendarDays className="size-5 shrink-0 text-muted-foreground" />}
        props={props}
      />
      <ModalSheet
        open={open}
        onClose={() => setOpen(false)}
        title={t('ui.choose_date')}
        closeLabel={t('common.close')}
      >
        <DatePicker
          value={value}
          min={min}
          max={max}
          required={required}
          onPick={pick}
          onClear={() => {
            setOpen(false)
            // An empty string stands for no date, as in a native date field.
            emitChange(onChange, '', props.name)
          }}
        />
      </ModalSheet>
    </>
  )
}

interface TimeFieldProps extends FieldProps {
  /** Seconds, as in a native field; under a minute the choices are five minutes apart. */
  step?: number
}

/**
 * The picker wants `step` in minutes: 900 seconds become 15, 90 are rounded to 2, and the default
 * 0 gives 5.
 */
export function TimeField({ value, onChange, step = 0, placeholder = '--:--', ...props }: TimeFieldProps) {
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)
  const anchor = useRef<HTMLButtonElement>(null)
  // A value that can't be read as a time gives an empty text, so the placeholder shows.
  const time = parseHm(value)
  return (
    <>
      <PickerFieldButton
        anchor={anchor}
        open={open}
        setOpen={setOpen}
        text={time ? formatHm(time.h, time.min) : ''}
        placeholder={placeholder}
        icon={<Clock className="size-5 shrink-0 text-muted-foreground" />}
        props={props}
      />
      <ModalSheet
        open={open}
        onClose={() => setOpen(false)}
        title={t('ui.choose_time')}
        closeLabel={t('common.close')}
      >
        <TimePicker
          value={value}
          step={step >= 60 ? Math.max(1, Math.round(step / 60)) : 5}
          onPick={(picked, final) => {
            // The picker may report several times. A choice that isn't final is emitted at once
            // while the sheet stays open; the final one closes it, even when the value didn't
            // change.
            if (picked !== value) emitChange(onChange, picked, props.name)
            if (!final) return
            setOpen(false)
            anchor.current?.focus()
          }}
        />
      </ModalSheet>
    </>
  )
}
