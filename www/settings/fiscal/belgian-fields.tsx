/*
 * Lays out the settings of the Belgian fiscal module: the on and training switches, its URL, how
 * to log in, the till's profile and identity, the hour of the day change and the certificates. It
 * keeps no state of its own: values come from the shared form object, and edits go back through
 * changeBe and changeSecrets as partial updates. What is typed lives in `be`, while `stored` is
 * what was last loaded and only feeds read-only parts and hints.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Field, TextField } from '../../ui/field'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { Switch } from '../../ui/switch'
import { SettingsSection } from '../section'
import { BelgianIdentity } from './belgian-identity'
import { BelgianProfile } from './belgian-profile'
import { CertificatePanel } from './certificate-panel'
import { type Belgian, sdkServerName } from './fiscal-form'
import type { FiscalForm } from './use-fiscal-form'

/**
 * The day change field drops everything but digits and keeps the first two, so "7h30" becomes
 * "73". The range is not enforced while typing; belgianInput limits the hour on saving, which
 * turns that 73 into 12.
 */
export function BelgianFields({ form }: { form: FiscalForm }) {
  const { t } = useTranslation()
  const { be, stored, changeBe } = form
  // Until the stored settings have been loaded this list is empty, and the block of server buttons
  // is left out. A button sets the URL, switches the login to basic and fills in the username
  // 'POS' if none is typed, all in one change. It shows as pressed only while the typed URL equals
  // its own exactly, so an added slash already releases it.
  const servers = stored?.sdkServers ?? []
  return (
    <>
      <Switch
        on={be.sceEnabled}
        label={t('fiscaldev.be_enable')}
        onChange={(sceEnabled) => changeBe({ sceEnabled })}
      />
      <Switch
        on={be.training}
        label={t('fiscaldev.be_training')}
        hint={t('fiscaldev.be_training_hint')}
        onChange={(training) => changeBe({ training })}
        className={mergeClassNames('px-4 py-3', be.training ? 'bg-warning-soft' : 'bg-muted')}
      />
      <Field label={t('fiscaldev.be_url')}>
        {(control) => (
          <TextField
            {...control}
            className="font-mono"
            placeholder="https://192.168.1.50/graphql"
            value={be.url}
            onChange={({ target }) => changeBe({ url: target.value })}
          />
        )}
      </Field>
      {servers.length > 0 && (
        <SettingsSection label={t('fsc.sdk_hint')}>
          <div className="flex flex-wrap gap-2">
            {servers.map((url) => (
              <Button
                key={url}
                variant={url === be.url ? 'default' : 'outline'}
                aria-pressed={url === be.url}
                onClick={() => changeBe({ url, auth: 'basic', username: be.username || 'POS' })}
              >
                {t('fsc.sdk_server', { id: sdkServerName(url) })}
              </Button>
            ))}
          </div>
        </SettingsSection>
      )}
      <Authentication form={form} />
      <BelgianProfile form={form} />
      {stored && <BelgianIdentity be={stored} isManaged={form.profile.id !== ''} />}
      <Field label={t('fiscaldev.be_day_change')} hint={t('fiscaldev.be_day_change_hint')}>
        {(control) => (
          <TextField
            {...control}
            className="w-24"
            inputMode="numeric"
            value={be.dayChangeHour}
            onChange={({ target }) =>
              changeBe({ dayChangeHour: target.value.replace(/\D/g, '').slice(0, 2) })
            }
          />
        )}
      </Field>
      <CertificatePanel form={form} />
    </>
  )
}

function Authentication({ form }: { form: FiscalForm }) {
  const { t } = useTranslation()
  // The secrets are kept apart from `be` because a stored one does not come back as text. The form
  // learns only hasPassword and hasSharedSecret, which pick the placeholder; an empty input
  // therefore does not mean that nothing is stored.
  const { be, stored, secrets, changeBe, changeSecrets } = form
  return (
    <>
      <SettingsSection label={t('fsc.auth')}>
        <Segmented<Belgian['auth']>
          label={t('fsc.auth')}
          value={be.auth}
          onChange={(auth) => changeBe({ auth })}
          options={[
            { value: 'basic', label: t('fiscaldev.auth_basic') },
            { value: 'fdm', label: t('fiscaldev.auth_fdm') },
            { value: 'none', label: t('fiscaldev.auth_none') },
          ]}
        />
      </SettingsSection>
      {be.auth === 'basic' && (
        <>
          <div className="grid gap-4 sm:grid-cols-2">
            <Field label={t('fsc.username')}>
              {(control) => (
                <TextField
                  {...control}
                  placeholder="POS"
                  value={be.username}
                  onChange={({ target }) => changeBe({ username: target.value })}
                />
              )}
            </Field>
            <Field label={t('fsc.password')}>
              {(control) => (
                <TextField
                  {...control}
                  type="password"
                  autoComplete="new-password"
                  placeholder={stored?.hasPassword ? t('fsc.tok_set') : ''}
                  value={secrets.password}
                  onChange={({ target }) => changeSecrets({ password: target.value })}
                />
              )}
            </Field>
          </div>
          {/^http:\/\//i.test(be.url.trim()) && <Notice tone="warning">{t('fsc.basic_https_only')}</Notice>}
        </>
      )}
      {be.auth === 'fdm' && (
        <Field label={t('fsc.shared_secret')}>
          {(control) => (
            <TextField
              {...control}
              type="password"
              autoComplete="off"
              placeholder={stored?.hasSharedSecret ? t('fsc.tok_set') : ''}
              value={secrets.sharedSecret}
              onChange={({ target }) => changeSecrets({ sharedSecret: target.value })}
            />
          )}
        </Field>
      )}
    </>
  )
}
