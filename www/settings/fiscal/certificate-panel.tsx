/*
 * Shows which certificate files are stored for the connection to the fiscal module and lets the
 * user import others. The visible button opens a hidden file input, and the chosen files go to the
 * form's importCertificates together in one call. The panel reads only the stored state, so its
 * list changes when the form's stored settings do.
 */
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatUiDate } from '../../format/time'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Notice } from '../../ui/notice'
import { Hint, SettingsSection } from '../section'
import type { FiscalForm } from './use-fiscal-form'

/**
 * Thirty days in milliseconds. An expired certificate gives a negative remainder, which is below
 * this as well; a date that cannot be parsed gives NaN, and no notice appears.
 */
const SOON_MS = 30 * 86_400_000

/** Also for a certificate that has expired already. */
const expiresSoon = (validTo: string, now: number) => Date.parse(validTo) - now < SOON_MS

/** The files with which the till and the module know each other. */
export function CertificatePanel({ form }: { form: FiscalForm }) {
  const { t } = useTranslation()
  const picker = useRef<HTMLInputElement>(null)
  const { busy, stored, importCertificates } = form
  // Before the settings have loaded, the panel looks the same as one with nothing imported.
  const { client, ca, hasKey } = stored?.certs ?? { client: null, ca: null, hasKey: false }
  // One of the three is enough. The list then also shows the missing ones, greyed, so an
  // incomplete set is visible.
  const isSet = client !== null || ca !== null || hasKey
  const date = client?.validTo ? formatUiDate(client.validTo) : '—'
  // Pairs of presence and text. The text also serves as the React key, so the three have to
  // differ.
  const lines = [
    [
      client,
      client ? t('fiscaldev.certs_client', { cn: client.cn, date }) : t('fiscaldev.certs_client_none'),
    ],
    [hasKey, t(hasKey ? 'fiscaldev.certs_key_set' : 'fiscaldev.certs_key_none')],
    [ca, ca ? t('fiscaldev.certs_ca', { cn: ca.cn }) : t('fiscaldev.certs_ca_none')],
  ] as const
  const button = isSet ? 'fiscaldev.certs_replace' : 'fiscaldev.certs_import'
  return (
    <SettingsSection label={t('fiscaldev.be_mtls')}>
      <Hint>{t('fiscaldev.be_mtls_hint')}</Hint>
      {isSet && (
        <ul className="flex flex-col gap-1 text-sm">
          {lines.map(([present, text]) => (
            <li key={text} className={mergeClassNames('break-words', !present && 'text-muted-foreground')}>
              {text}
            </li>
          ))}
        </ul>
      )}
      {client && expiresSoon(client.validTo, Date.now()) && (
        <Notice tone="warning">{t('fiscaldev.certs_expiring', { date })}</Notice>
      )}
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept=".pem,.crt,.cer,.key,.txt"
        onChange={({ target }) => {
          // Copied into an array first, because resetting the input's value below also empties its
          // live file list.
          const files = [...(target.files ?? [])]
          // The same files can be chosen again.
          target.value = ''
          // Nothing is sent when the selection is empty.
          if (files.length > 0) void importCertificates(files)
        }}
      />
      <Button
        variant={isSet ? 'outline' : 'default'}
        size="lg"
        className="self-start"
        disabled={busy !== null}
        onClick={() => picker.current?.click()}
      >
        {t(busy === 'certs' ? 'fiscaldev.certs_reading' : button)}
      </Button>
    </SettingsSection>
  )
}
