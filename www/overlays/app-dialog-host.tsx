/*
 * Draws two independent things, which may be open together: the first piece of unread news, and
 * the question that the dialog store holds. Both get their colours, icon and spare title from
 * their kind. News goes when its button drops it from the list, which brings up the next piece. A
 * question ends through the store's submit or cancel, by button or by key, and what is typed lives
 * in that store too, so submit needs no argument.
 */
import { CircleAlert, CircleCheck, CircleHelp, Info } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { endsCode, isOnButton } from '../shell/keys'
import { type AppDialog, useDialogStore } from '../state/dialogs'
import { type News, useUnreadStore } from '../state/unread'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { Unasked } from '../ui/unasked'

const CYAN = 'bg-[#22d3ee]! text-[#083344]'

/** The same in every shop and theme: the colour says what kind of message it is before anybody reads it. */
const LOOK = {
  info: { colours: CYAN, icon: Info },
  confirm: { colours: CYAN, icon: CircleHelp },
  prompt: { colours: CYAN, icon: CircleHelp },
  success: { colours: 'bg-[#22c55e]! text-[#052e14]', icon: CircleCheck },
  error: { colours: 'bg-[#ef4444]! text-[#450a0a]', icon: CircleAlert },
}

/** Draws the one question or message that the till waits for, and what comes by itself. */
export function AppDialogHost() {
  const dialog = useDialogStore((state) => state.dialog)
  // Only the head of the list is drawn, keyed by its text, so a following piece with another text
  // is mounted afresh.
  const news = useUnreadStore((state) => state.news)
  return (
    <>
      {news[0] && (
        <Unasked key={news[0].message}>
          <NewsDialog {...news[0]} />
        </Unasked>
      )}
      {dialog && <Question key={dialog.id} {...dialog} />}
    </>
  )
}

/** Only its own button closes it: whoever taps beside it hasn't read it. */
function NewsDialog({ kind, message }: News) {
  const { t } = useTranslation()
  // Cuts the list as it is at the press, so news that came in while this was being read stays
  // behind it.
  const next = () => useUnreadStore.setState(({ news }) => ({ news: news.slice(1) }))
  return (
    <Dialog
      {...looksLike(kind, t(`retail.dlg.${kind}`))}
      footer={<Answer onClick={next}>{t('fdm_messages.ack')}</Answer>}
    >
      <Message>{message}</Message>
    </Dialog>
  )
}

/**
 * The props that both dialogs share. `as const` keeps values such as 'md' from widening to plain
 * strings; what is particular to one dialog is added by the caller.
 */
function looksLike(kind: AppDialog['kind'], title: string) {
  const { colours, icon: Icon } = LOOK[kind]
  return {
    on: 'dialog',
    role: 'alertdialog',
    width: 'md',
    title: <span className="text-2xl font-bold">{title}</span>,
    icon: <Icon className="size-8 shrink-0" />,
    className: mergeClassNames('border-transparent [&>footer]:border-black/15', colours),
  } as const
}

const Message = ({ children }: { children: string }) => (
  <p data-selectable className="whitespace-pre-line break-words text-lg font-medium">
    {children}
  </p>
)

function Question({ kind, message, title, value, input, numeric, placeholder }: AppDialog) {
  const { t } = useTranslation()
  const { submit, cancel, setValue } = useDialogStore()
  // These two kinds get a cancel button beside OK. The others have a single button, and that one
  // submits as well.
  const asks = kind === 'confirm' || kind === 'prompt'

  return (
    <Dialog
      {...looksLike(kind, title || t(`retail.dlg.${kind}`))}
      onClose={cancel}
      onKey={(event) => {
        // Gives true for a key that is dealt with here, and nothing for one that is left to
        // others.
        const { key, repeat } = event
        if (key === 'Enter') {
          // The key that opened the dialog may still be down. A code is an answer only where one can be typed.
          const isCode = (!input || numeric) && endsCode(event)
          // The characters of the code may have landed in the numeric field, where they would pass
          // for a typed amount.
          if (isCode && input) setValue('')
          if (repeat || isCode) return true
          // Enter on a focused button already presses that button. Submitting here too would turn
          // Enter on "cancel" into a yes.
          if (isOnButton(event)) return
          submit()
          return true
        }
        // C cancels, in either case of the letter, except where free text is typed and the letter
        // belongs to the answer. A numeric field drops letters anyway, so there it still cancels.
        if (key.toLowerCase() !== 'c' || (input && !numeric)) return
        cancel()
        return true
      }}
      footer={
        asks ? (
          <>
            <Answer className="bg-black/15" onClick={cancel}>
              {t('retail.dlg.cancel')}
            </Answer>
            <Answer onClick={submit}>{t('retail.dlg.ok')}</Answer>
          </>
        ) : (
          <Answer onClick={submit}>{t('retail.dlg.close')}</Answer>
        )
      }
    >
      <Message>{message}</Message>
      {input && <AnswerField {...{ value, numeric, placeholder, message }} onChange={setValue} />}
      <p className="mt-4 text-sm font-medium opacity-75">
        {t(asks ? 'retail.dlg.hint_confirm' : 'retail.dlg.hint_ok')}
      </p>
    </Dialog>
  )
}

interface AnswerProps {
  className?: string
  onClick: () => void
  children: ReactNode
}

/**
 * A className passed in replaces the dark default altogether instead of adding to it; the cancel
 * button thus keeps the text colour of the dialog.
 */
const Answer = ({ className = 'bg-black/80 text-white', ...rest }: AnswerProps) => (
  <button
    type="button"
    {...rest}
    className={mergeClassNames(
      'min-h-14 rounded-xl px-3 text-lg font-bold transition-transform duration-150 active:scale-[.98]',
      className,
    )}
  />
)

interface AnswerFieldProps extends Pick<AppDialog, 'value' | 'numeric' | 'placeholder' | 'message'> {
  onChange: (value: string) => void
}

/**
 * Holds no text of its own: each change goes to the store and comes back as `value`. With
 * `numeric` it is filtered first, so "12,5" is kept as "12.5" and "1a2" as "12".
 */
function AnswerField({ value, numeric, placeholder, message, onChange }: AnswerFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // Once the dialog has taken the focus from the page.
    const timer = setTimeout(() => field.current?.focus(), 30)
    // A dialog answered within those 30 ms must not leave a timer behind.
    return () => clearTimeout(timer)
  }, [])
  return (
    <input
      ref={field}
      type="text"
      autoComplete="off"
      aria-label={message}
      inputMode={numeric ? 'decimal' : undefined}
      placeholder={placeholder}
      value={value}
      onChange={({ target }) => onChange(numeric ? decimalText(target.value) : target.value)}
      className="mt-4 h-14 w-full rounded-xl border-2 border-current bg-white px-4 text-xl font-semibold text-black placeholder:font-normal placeholder:text-black/45"
    />
  )
}

/** What a numeric answer keeps of what is typed; a comma is a point. */
export const decimalText = (typed: string) => typed.replace(/[^\d.,]/g, '').replace(',', '.')
