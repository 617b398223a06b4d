import type { ReactNode } from 'react'

interface StepProps {
  /** The sign that it stands for: "+", "-" or "x". */
  name: string
  onClick: () => void
  children: ReactNode
}

/** One unit more or less on a line of the cart. */
export const Step = ({ name, onClick, children }: StepProps) => (
  <button
    type="button"
    aria-label={name}
    onClick={onClick}
    className="flex size-11 shrink-0 items-center justify-center rounded-lg transition-[transform,background-color] duration-100 hover:bg-accent active:scale-90 active:bg-secondary"
  >
    {children}
  </button>
)
