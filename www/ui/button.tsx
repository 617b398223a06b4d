/*
 * Draws the shared button from three layers of classes: a common base, a colour variant and a
 * size. The caller's `className` is merged after them, so it can override a single property, as
 * the time clock page does to place its button.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

const VARIANTS = {
  default: 'bg-primary text-primary-foreground shadow-sm hover:bg-primary/90',
  destructive: 'bg-destructive text-destructive-foreground shadow-sm hover:bg-destructive/90',
  outline: 'border border-input bg-card hover:bg-accent',
  secondary: 'bg-secondary text-secondary-foreground hover:bg-secondary/80',
  ghost: 'hover:bg-accent hover:text-accent-foreground',
  success: 'bg-success text-success-foreground shadow-sm hover:bg-success/90',
  warning: 'bg-warning text-warning-foreground shadow-sm hover:bg-warning/90',
}

/** What a finger needs is the least: a button that is made larger stays larger. */
const SIZES = {
  default: 'h-10 px-4 touch:min-h-touch',
  sm: 'h-9 rounded-md px-3 text-xs touch:min-h-touch',
  lg: 'h-12 px-6 text-base',
  icon: 'size-10 touch:min-h-touch touch:min-w-touch',
}

/**
 * Both unions follow the keys of their tables, so renaming a key breaks its callers at compile
 * time.
 */
export interface ButtonProps extends ComponentProps<'button'> {
  variant?: keyof typeof VARIANTS
  size?: keyof typeof SIZES
}

/**
 * `type="button"` stands before the spread props: inside a form a press doesn't submit, unless the
 * caller passes `type="submit"`.
 */
export function Button({ variant = 'default', size = 'default', className, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={mergeClassNames(
        'inline-flex shrink-0 items-center justify-center gap-2 whitespace-nowrap rounded-lg text-sm font-medium',
        'transition-[background-color,color,border-color,box-shadow,scale] duration-150 active:scale-[.98]',
        'disabled:pointer-events-none disabled:opacity-50 [&_svg]:shrink-0',
        VARIANTS[variant],
        SIZES[size],
        className,
      )}
    />
  )
}
