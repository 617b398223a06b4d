/*
 * Draws the Italian half of the fiscal settings: the switch for the device, the protocol, the
 * connection fields which that protocol needs, and the box for test mode. It keeps no state of its
 * own. Values come from the draft `it`, and each input hands a patch of one field to `changeIt`,
 * which merges it in useFiscalForm. Nothing is stored from here; that waits for the save of the
 * same hook.
 */
import { useTranslation } from 'react-i18next'
import { rtRunMode } from '../../state/fiscal-device'
import { mergeClassNames } from '../../ui/class-names'
import { Field, TextField } from '../../ui/field'
import { Segmented } from '../../ui/segmented'
import { Switch } from '../../ui/switch'
import { Hint, SettingsSection } from '../section'
import type { RtProtocol } from './fiscal-form'
import type { FiscalForm } from './use-fiscal-form'

/**
 * An entry does two jobs: it makes the host and port fields appear, and it is the placeholder of
 * the port. With epson_fp an untouched port shows 80 in grey while `it.port` itself stays empty;
 * OPOS and the simulator have no entry, so both fields are hidden.
 */
const PORTS: Partial<Record<RtProtocol, string>> = { custom_k3f: '9100', epson_fp: '80' }

/**
 * A change of protocol patches `protocol` alone. Host, port and device name stay in the draft
 * while their fields are hidden, and custom_k3f and epson_fp share the same host and port.
 */
export function ItalianFields({ form: { it, changeIt } }: { form: FiscalForm }) {
  const { t } = useTranslation()
  const port = PORTS[it.protocol]
  // With the simulator the box is disabled, so testOnly keeps its value and counts again once
  // another protocol is chosen.
  const isSimulator = it.protocol === 'simulator'
  // The box shows what protocol and flag give together, not testOnly alone.
  const isTest = rtRunMode(it.protocol, it.testOnly) === 'simulator'
  return (
    <>
      <Switch
        on={it.rtEnabled}
        label={t('printer.rt_enable')}
        onChange={(rtEnabled) => changeIt({ rtEnabled })}
      />
      <SettingsSection label={t('printer.rt_protocol')}>
        <Segmented<RtProtocol>
          label={t('printer.rt_protocol')}
          value={it.protocol}
          onChange={(protocol) => changeIt({ protocol })}
          options={[
            { value: 'custom_k3f', label: 'Custom K3F' },
            { value: 'epson_fp', label: 'Epson FP' },
            { value: 'opos', label: 'OPOS' },
            { value: 'simulator', label: t('printer.rt_sim') },
          ]}
        />
      </SettingsSection>
      {port && (
        <div className="grid gap-4 sm:grid-cols-2">
          <Field label={t('printer.rt_host')}>
            {(control) => (
              <TextField
                {...control}
                className="font-mono"
                placeholder="192.168.1.100"
                value={it.host}
                onChange={({ target }) => changeIt({ host: target.value })}
              />
            )}
          </Field>
          <Field label={t('printer.rt_port')}>
            {(control) => (
              <TextField
                {...control}
                inputMode="numeric"
                placeholder={port}
                value={it.port}
                onChange={({ target }) => changeIt({ port: target.value })}
              />
            )}
          </Field>
        </div>
      )}
      {it.protocol === 'custom_k3f' && <Hint>{t('printer.rt_k3f_hint')}</Hint>}
      {it.protocol === 'opos' && (
        <Field label={t('printer.rt_opos_name')}>
          {(control) => (
            <TextField
              {...control}
              className="font-mono"
              placeholder="RTPrinter1"
              value={it.deviceName}
              onChange={({ target }) => changeIt({ deviceName: target.value })}
            />
          )}
        </Field>
      )}
      <label
        className={mergeClassNames(
          'flex items-start gap-3 rounded-lg bg-muted px-4 py-3',
          isTest && 'bg-warning-soft text-warning-ink',
        )}
      >
        <input
          type="checkbox"
          checked={isTest}
          disabled={isSimulator}
          onChange={({ target }) => changeIt({ testOnly: target.checked })}
          className="mt-0.5 size-6 shrink-0 accent-primary"
        />
        <span>
          <span className="block font-medium">{t('fiscaldev.test_only')}</span>
          <span className="text-sm">{t('fiscaldev.test_only_it')}</span>
        </span>
      </label>
    </>
  )
}
