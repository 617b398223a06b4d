/*
 * Draws a small rounded label in one of several colour variants. The caller's classes are merged
 * last, so they win over the variant and the base look.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from './class-names'

/**
 * Filled variants keep a transparent border, so they are as large as the outlined one.
 */
const VARIANTS = {
  default: 'border-transparent bg-primary text-primary-foreground',
  secondary: 'border-transparent bg-secondary text-secondary-foreground',
  destructive: 'border-transparent bg-destructive text-destructive-foreground',
  outline: 'border-input text-foreground',
  success: 'border-transparent bg-success text-success-foreground',
  warning: 'border-transparent bg-warning text-warning-foreground',
  info: 'border-transparent bg-info text-info-foreground',
}

/**
 * Variant names come from the table's keys: a new entry there is accepted here at once.
 */
export interface BadgeProps extends ComponentProps<'span'> {
  variant?: keyof typeof VARIANTS
}

export function Badge({ variant = 'default', className, ...rest }: BadgeProps) {
  return (
    <span
      {...rest}
      className={mergeClassNames(
        'inline-flex items-center gap-1 whitespace-nowrap rounded-full border px-2 py-0.5 text-xs font-semibold tabular-nums',
        VARIANTS[variant],
        className,
      )}
    />
  )
}
