import { type ComponentProps, type ReactNode, useId } from 'react'
import { mergeClassNames } from './class-names'

/** The look of everything that takes an answer: text fields, selects, dates. */
export const FIELD =
  'min-h-touch w-full rounded-lg border border-input bg-card-solid px-3 py-2 text-base transition-colors ' +
  'placeholder:text-muted-foreground disabled:opacity-50 aria-invalid:border-destructive ' +
  'focus-visible:border-ring focus-visible:outline-offset-0'

interface TextFieldProps extends ComponentProps<'input'> {
  /** No number field: the on-screen keyboard can't write into one. `inputMode="decimal"` brings the numeric pad. */
  type?: 'text' | 'email' | 'password' | 'search' | 'tel' | 'url'
}

export const TextField = ({ className, ...rest }: TextFieldProps) => (
  <input type="text" autoComplete="off" {...rest} className={mergeClassNames(FIELD, className)} />
)

export const TextArea = ({ className, ...rest }: ComponentProps<'textarea'>) => (
  <textarea rows={3} {...rest} className={mergeClassNames(FIELD, 'resize-none', className)} />
)

interface FieldProps {
  label: ReactNode
  /** A line of help below; an error takes its place. */
  hint?: ReactNode
  error?: ReactNode
  className?: string
  /** Draws the control with the names that tie it to its label and hint. */
  children: (control: { id: string; 'aria-describedby'?: string; 'aria-invalid'?: true }) => ReactNode
}

/** A control with its label above and its hint or error below. */
export function Field({ label, hint, error, className, children }: FieldProps) {
  const id = useId()
  const note = error || hint
  return (
    <div className={mergeClassNames('flex flex-col gap-1.5', className)}>
      <label htmlFor={id} className="text-sm font-medium">
        {label}
      </label>
      {children({
        id,
        'aria-describedby': note ? `${id}-note` : undefined,
        'aria-invalid': error ? true : undefined,
      })}
      {note && (
        <p
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={mergeClassNames('text-sm', error ? 'text-destructive-ink' : 'text-muted-foreground')}
        >
          {note}
        </p>
      )}
    </div>
  )
}
