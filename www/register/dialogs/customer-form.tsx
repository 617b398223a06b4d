/*
 * Draws the fields of a customer without keeping any of them: each input shows a value from `form`
 * and reports its change through `onChange`, and the new value comes back with the next render.
 * Only whether the invoice section is unfolded is state of its own. Names, language and receipt
 * channels are always in view, while the invoice fields are drawn from the table `INVOICE_FIELDS`,
 * so a new one needs an entry there and a text for its label.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { SUPPORTED_LANGUAGES } from '../../shell/i18n/languages'
import { isTextKey } from '../../shell/i18n/translator'
import { RECEIPT_CHANNELS } from '../../state/receipt-delivery'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Field, TextField } from '../../ui/field'
import { FlagIcon } from '../../ui/flag-icon'
import { type CustomerForm, hasInvoiceDetails, INVOICE_FIELDS } from './customer-fields'
import { PrivacyNotice } from './privacy-notice'

interface CustomerFieldsProps {
  form: CustomerForm
  /**
   * Gets only the fields that changed. The caller has to merge them into the form it holds;
   * putting the patch in place of the form would lose the rest.
   */
  onChange: (patch: Partial<CustomerForm>) => void
}

export function CustomerFields({ form, onChange }: CustomerFieldsProps) {
  const { t } = useTranslation()
  // Called as a function and not rendered as a component: a component defined in here would be a
  // new one at each render, and the input would lose its focus with every key.
  const text = (name: 'name' | 'phone' | 'email', label: string, placeholder: string) => (
    <Field label={label} className={name === 'name' ? 'sm:col-span-2' : undefined}>
      {(control) => (
        <TextField
          {...control}
          autoFocus={name === 'name'}
          type={name === 'phone' ? 'tel' : name === 'email' ? 'email' : 'text'}
          placeholder={placeholder}
          value={form[name]}
          onChange={({ target }) => onChange({ [name]: target.value })}
        />
      )}
    </Field>
  )
  // Several channels can be on at once, and one that is switched on goes to the end. With a and b
  // chosen, a tap on a leaves [b], and a second tap gives [b, a]. A new array is made each time,
  // so the one in `form` stays unchanged.
  const toggleChannel = (channel: (typeof RECEIPT_CHANNELS)[number]) =>
    onChange({
      receipt_pref: form.receipt_pref.includes(channel)
        ? form.receipt_pref.filter((one) => one !== channel)
        : [...form.receipt_pref, channel],
    })

  return (
    <div className="flex flex-col gap-5">
      <div className="grid gap-4 sm:grid-cols-2">
        {text('name', t('common.name'), t('pos.customer_name_ph'))}
        {text('phone', t('common.phone'), '+39 320 1234567')}
        {text('email', t('pos.customer_email'), t('pos.customer_email_ph'))}
      </div>
      <Choice label={t('pos.customer_language')}>
        {SUPPORTED_LANGUAGES.map(({ code, flag }) => (
          <Toggle key={code} on={form.language === code} onClick={() => onChange({ language: code })}>
            <FlagIcon code={flag} />
            {code.toUpperCase()}
          </Toggle>
        ))}
      </Choice>
      <Choice label={t('pos.customer_receipt_pref')} hint={t('pos.customer_receipt_pref_hint')}>
        {RECEIPT_CHANNELS.map((channel) => (
          <Toggle
            key={channel}
            on={form.receipt_pref.includes(channel)}
            onClick={() => toggleChannel(channel)}
          >
            {t(`pos.receipt_pref_${channel}`)}
          </Toggle>
        ))}
      </Choice>
      <InvoiceFields form={form} onChange={onChange} />
      <PrivacyNotice purpose="customer" />
    </div>
  )
}

/**
 * Folding the section takes its inputs off the screen but loses nothing, because the values are in
 * the form of the caller.
 */
function InvoiceFields({ form, onChange }: CustomerFieldsProps) {
  const { t } = useTranslation()
  // Looked at only when the section is first drawn. Emptying the last field later doesn't fold it
  // under the fingers of whoever is typing.
  const [open, setOpen] = useState(() => hasInvoiceDetails(form))
  return (
    <section className="rounded-xl border">
      <button
        type="button"
        aria-expanded={open}
        title={t('pos.einv.toggle_aria')}
        onClick={() => setOpen(!open)}
        className="flex min-h-12 w-full items-center justify-between gap-3 px-4 text-left text-sm font-medium"
      >
        {t('pos.einv.title')}
        <ChevronDown className={mergeClassNames('size-5 transition-transform', open && 'rotate-180')} />
      </button>
      {open && (
        <div className="grid gap-4 px-4 pb-4 sm:grid-cols-2">
          {INVOICE_FIELDS.map(({ name, label, upper, most, wide }) => {
            // The key is put together at run time, so `isTextKey` has to confirm that such a text
            // exists before `t` accepts it. Without one the field has no label.
            const key = `pos.einv.${label}`
            // The length limit holds for typing: a longer value that was already stored is still
            // shown whole. Capitals are likewise made only when something is typed, so opening a
            // form changes no value by itself.
            return (
              <Field key={name} label={isTextKey(key) && t(key)} className={wide && 'sm:col-span-2'}>
                {(control) => (
                  <TextField
                    {...control}
                    className={mergeClassNames((upper || name === 'vat') && 'font-mono')}
                    inputMode={name === 'cap' ? 'numeric' : undefined}
                    maxLength={most}
                    placeholder={
                      name === 'sdi_code' ? '0000000' : name === 'pec' ? t('pos.einv.pec_ph') : undefined
                    }
                    value={form[name]}
                    onChange={({ target: { value } }) =>
                      onChange({ [name]: upper ? value.toUpperCase() : value })
                    }
                  />
                )}
              </Field>
            )
          })}
        </div>
      )}
    </section>
  )
}

interface ChoiceProps {
  label: string
  hint?: string
  children: React.ReactNode
}

/**
 * A named group of toggles that share the width equally. Whether one or several can be on is up to
 * the caller: a language replaces the one before, a receipt channel joins the others.
 */
const Choice = ({ label, hint, children }: ChoiceProps) => (
  <fieldset className="min-w-0">
    <legend className="mb-1.5 text-sm font-medium">{label}</legend>
    <div className="flex gap-2 *:flex-1">{children}</div>
    {hint && <p className="mt-1.5 text-sm text-muted-foreground">{hint}</p>}
  </fieldset>
)

/**
 * `aria-pressed` says to a screen reader what the filled variant shows to the eye.
 */
const Toggle = (props: { on: boolean; onClick: () => void; children: React.ReactNode }) => (
  <Button
    variant={props.on ? 'default' : 'outline'}
    aria-pressed={props.on}
    className="h-12 min-w-0 px-2"
    onClick={props.onClick}
  >
    {props.children}
  </Button>
)
