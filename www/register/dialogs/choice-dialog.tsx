/*
 * Asks a question with as many answers as the caller names and hands the chosen one back. The keys
 * of `choices` become the buttons and are also the values that `onChoice` gets, so one type
 * parameter ties the question to its answer.
 */
import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import type { DialogLife } from './dialogs'

export interface ChoiceLife<Choice extends string> extends DialogLife {
  onChoice: (choice: Choice) => void
}

interface ChoiceDialogProps<Choice extends string> extends ChoiceLife<Choice> {
  title: string
  /**
   * Each member of `Choice` needs an entry, and the order of the entries is the order of the
   * buttons. An entry may replace the variant and the size, but not `onClick`, which is set after
   * it.
   */
  choices: { [C in Choice]: ButtonProps }
  children: ReactNode
}

/** Where a yes or a no isn't enough. Only its own buttons end it. */
export const ChoiceDialog = <Choice extends string>(props: ChoiceDialogProps<Choice>) => (
  <Dialog
    on="dialog"
    role="alertdialog"
    width="md"
    icon={<TriangleAlert className="size-6 shrink-0 text-warning-ink" aria-hidden />}
    title={props.title}
    footer={(Object.entries(props.choices) as [Choice, ButtonProps][]).map(([choice, button]) => (
      <Button
        key={choice}
        variant="outline"
        size="lg"
        {...button}
        onClick={() => {
          // Closed first, so that a dialog opened by `onChoice` comes after this one has been told
          // to go.
          props.onClose()
          props.onChoice(choice)
        }}
      />
    ))}
  >
    {props.children}
  </Dialog>
)
