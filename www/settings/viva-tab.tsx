/*
 * Edits the address of this till's own card terminal and shows the shop's address next to it. The
 * stored configuration is loaded when the tab opens and fills both fields; saving sends them and
 * fills them again from the answer. Until a configuration is there only a spinner is drawn.
 */
import { CircleCheck } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Answer, api } from '../shell/api'
import { Button } from '../ui/button'
import { Field, TextField } from '../ui/field'
import { Spinner } from '../ui/spinner'
import { Hint } from './section'

type VivaConfig = Answer<'viva:config:get'>

/** The shop's card terminal comes from the back office; a till may have one of its own. */
export function VivaTab() {
  const { t } = useTranslation()
  const [config, setConfig] = useState<VivaConfig | null>(null)
  // Drafts of the till's own address. They start from localHost and localPort, while host and port
  // in the configuration are the shop's and serve as placeholders.
  const [host, setHost] = useState('')
  const [port, setPort] = useState('')
  const [invalid, setInvalid] = useState(false)
  const [saved, setSaved] = useState(false)

  // Used after loading and after saving, so the fields and the configuration change together. A
  // null leaves the form as it is.
  function show(found: VivaConfig | null) {
    if (!found) return
    setConfig(found)
    setHost(found.localHost)
    setPort(found.localPort)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: read when the tab opens.
  useEffect(() => void api.invoke('viva:config:get').then(show, () => {}), [])

  // Takes the address as an argument because the reset button saves two empty texts, without
  // waiting for the fields to be cleared first.
  async function save(address: { host: string; port: string }) {
    // Takes away the tick of an earlier save while this one is under way.
    setSaved(false)
    const answer = await api
      .invoke('viva:config:set', { host: address.host.trim(), port: address.port.trim() })
      .catch(() => null)
    // A call that fails gives null and is treated like a refused address: the field is marked and
    // what was typed stays.
    setInvalid(!answer?.ok)
    if (!answer?.ok) return
    // The fields now show what was stored, which may differ from what was typed, if only by the
    // trimmed spaces.
    show(answer.config)
    setSaved(true)
  }

  if (!config) return <Spinner className="m-auto" />
  const shop = config.host ? `${config.host}:${config.port}` : t('pos.viva_settings_none')
  return (
    <>
      <Hint>{t('pos.viva_settings_hint')}</Hint>
      <p className="rounded-lg bg-muted px-4 py-3">
        {t('pos.viva_settings_backoffice')} <b className="font-mono">{shop}</b>
      </p>
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label={t('pos.viva_settings_ip')} error={invalid && t('pos.viva_settings_invalid')}>
          {(control) => (
            <TextField
              {...control}
              value={host}
              placeholder={config.host}
              onChange={({ target }) => setHost(target.value)}
            />
          )}
        </Field>
        <Field label={t('pos.viva_settings_port')}>
          {(control) => (
            <TextField
              {...control}
              inputMode="numeric"
              value={port}
              placeholder={config.port}
              onChange={({ target }) => setPort(target.value)}
            />
          )}
        </Field>
      </div>
      <div className="flex flex-wrap items-center gap-3">
        <Button size="lg" onClick={() => void save({ host, port })}>
          {t('common.save')}
        </Button>
        <Button variant="outline" size="lg" onClick={() => void save({ host: '', port: '' })}>
          {t('pos.viva_settings_reset')}
        </Button>
        <span role="status">{saved && <CircleCheck className="size-6 text-success-ink" />}</span>
      </div>
    </>
  )
}
