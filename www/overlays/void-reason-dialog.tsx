/*
 * Asks for the reason when a product is taken off, either because it went to the kitchen already
 * or because of the configured threshold. The void reason store holds the pending question and
 * receives the answer or the cancellation. The dialog first offers a list of reasons; where the
 * config allows another one, it switches to a text field and back. Only that switch and the typed
 * text are kept here.
 */
import { CookingPot } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { uiLocale } from '../format/locale'
import type { TextKey } from '../shell/i18n/keys'
import { useVoidReasonStore } from '../state/void-reasons'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { TextField } from '../ui/field'

/**
 * Limits the text in the field, so spaces count towards it although they are trimmed off at the
 * ends before submitting.
 */
const LONGEST_REASON = 120

/** Of a shop without reasons of its own. Reports know them by these names, whoever reads them. */
const STANDARD = new Map<string, TextKey>([
  ['Client', 'cancel_reason.customer'],
  ['Promo NOK', 'cancel_reason.promotion'],
  ['Erreur Scan', 'cancel_reason.scan'],
  ['Prix NOK', 'cancel_reason.price'],
])

/** Asks why goods leave a ticket. Every answer closes it, so the next question starts afresh. */
export function VoidReasonDialog() {
  const pending = useVoidReasonStore((state) => state.pending)
  // A new id mounts a new Question, so text typed for one product can't turn up at the next.
  return pending && <Question key={pending.id} {...pending} />
}

/**
 * Taken from the store's own type without the null, so the props follow when the pending question
 * changes its shape.
 */
type QuestionProps = NonNullable<ReturnType<typeof useVoidReasonStore.getState>['pending']>

function Question({ productName, config, sentToKitchen }: QuestionProps) {
  const { t } = useTranslation()
  const { submit, cancel } = useVoidReasonStore()
  // Null means the list is shown, and a string means the text field is open, even while it is
  // still empty. That is why the checks compare with null instead of testing for a truthy value.
  const [own, setOwn] = useState<string | null>(null)
  const confirmOwn = () => {
    // Enter gets here without passing the disabled button, so blank text has to be stopped again.
    // Typing '  broken ' submits 'broken'.
    if (own?.trim()) submit(own.trim())
  }

  return (
    <Dialog
      on="supervisor"
      title={
        sentToKitchen
          ? t('cancel_reason.sent_title')
          : t('cancel_reason.title', { amount: config.threshold.toLocaleString(uiLocale()) })
      }
      onClose={cancel}
      onKey={({ key }) => {
        // Only Enter with the field open is handled here; returning nothing leaves the other keys
        // alone, so typing works as usual.
        if (own === null || key !== 'Enter') return
        confirmOwn()
        return true
      }}
      footer={
        own === null ? (
          <Button variant="secondary" size="lg" onClick={cancel}>
            {t('cancel_reason.keep')}
          </Button>
        ) : (
          <>
            <Button variant="secondary" size="lg" onClick={() => setOwn(null)}>
              {t('common.back')}
            </Button>
            <Button size="lg" disabled={!own.trim()} onClick={confirmOwn}>
              {t('common.continue')}
            </Button>
          </>
        )
      }
    >
      <p className="text-sm text-muted-foreground">{t('cancel_reason.body', { name: productName })}</p>
      {own !== null ? (
        <TextField
          autoFocus
          className="mt-4"
          value={own}
          maxLength={LONGEST_REASON}
          placeholder={t('cancel_reason.other_ph')}
          aria-label={t('cancel_reason.other')}
          onChange={(event) => setOwn(event.target.value)}
        />
      ) : (
        <div className="mt-4 flex flex-col gap-2.5">
          {sentToKitchen && (
            <Button
              variant="warning"
              className="h-auto min-h-14 justify-start gap-3 whitespace-normal px-4 py-2 text-left"
              onClick={() => submit(t('cancel_reason.kitchen_return'), true)}
            >
              <CookingPot className="size-5" />
              <span>
                <b className="block text-base">{t('cancel_reason.kitchen_return')}</b>
                {t('cancel_reason.kitchen_return_hint')}
              </span>
            </Button>
          )}
          {config.reasons.map((reason) => {
            // Only the label is translated. For 'Client' the button shows the text of
            // cancel_reason.customer but submits 'Client', so the same reason stays one reason in
            // every language. A reason that isn't in the map is shown as it was configured.
            const standard = STANDARD.get(reason)
            return (
              <Choice key={reason} text={standard ? t(standard) : reason} onClick={() => submit(reason)} />
            )
          })}
          {config.allow_other && <Choice text={t('cancel_reason.other')} onClick={() => setOwn('')} />}
        </div>
      )}
    </Dialog>
  )
}

/**
 * Height and line breaks are left free, so a long configured reason wraps instead of being cut
 * off.
 */
const Choice = ({ text, onClick }: { text: string; onClick: () => void }) => (
  <Button
    variant="outline"
    className="h-auto min-h-13 justify-start whitespace-normal px-4 py-2 text-left text-base"
    onClick={onClick}
  >
    {text}
  </Button>
)
