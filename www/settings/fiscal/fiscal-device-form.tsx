/*
 * Frames the settings of a fiscal device: a country choice, the fields for that country, a line on
 * whether sales count, the last outcome, and the buttons to save, test and export. useFiscalForm
 * holds the state and does the work; the parts below get the same form object. When locked, the
 * fields are wrapped as locked and the save button goes, but testing stays possible. A parent can
 * follow the Italian settings through onRtChange and trigger a save through saveRef.
 */
import { type Ref, useEffect, useImperativeHandle } from 'react'
import { useTranslation } from 'react-i18next'
import { rtRunMode } from '../../state/fiscal-device'
import { Button } from '../../ui/button'
import { FlagIcon } from '../../ui/flag-icon'
import { Notice, OutcomeLine } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { LockedGroup } from '../printers/locked-group'
import { Hint, SettingsSection } from '../section'
import { BelgianFields } from './belgian-fields'
import { ItalianFields } from './italian-fields'
import { type Country, type FiscalForm, type FiscalFormProps, useFiscalForm } from './use-fiscal-form'

interface FiscalDeviceFormProps extends FiscalFormProps {
  /** Says that this form is only about the fiscal document. */
  scopeHint?: boolean
  /**
   * Called once on mount and again whenever one of the two values changes, also by typing that has
   * not been saved yet.
   */
  onRtChange?: (rt: { rtEnabled: boolean; protocol: string }) => void
  /**
   * Gives the parent a way to save along with its own form. It runs saveIfChanged, whereas the
   * button in here runs save.
   */
  saveRef?: Ref<{ save(): Promise<boolean> }>
}

/** Italy's fiscal printer or Belgium's fiscal module. */
export function FiscalDeviceForm({ scopeHint, onRtChange, saveRef, ...props }: FiscalDeviceFormProps) {
  const { t } = useTranslation()
  const form = useFiscalForm(props)
  const { country, busy, locked, be } = form
  // Taken out as plain values so that the effect compares them one by one; the whole `it` object
  // could be a new one after an edit to another field, such as the host.
  const { rtEnabled, protocol } = form.it
  // biome-ignore lint/correctness/useExhaustiveDependencies: told when one of the two has changed.
  useEffect(() => onRtChange?.({ rtEnabled, protocol }), [rtEnabled, protocol])
  // Without a dependency list the handle is renewed on every render, so the parent reaches the
  // current saveIfChanged and not one that closed over older input.
  useImperativeHandle(saveRef, () => ({ save: form.saveIfChanged }))
  const italy = country === 'IT'

  // The country choice is left out when the caller fixes the country through its props. The export
  // button needs Belgium and a module that is switched on in the form, even if that switch has not
  // been saved yet.
  return (
    <>
      {!props.country && (
        <SettingsSection label={t('fiscaldev.country')}>
          <Segmented<Country>
            label={t('fiscaldev.country')}
            value={country}
            onChange={(next) => void form.switchCountry(next)}
            options={[
              { value: 'IT', disabled: locked, label: <Named flag="it" name={t('setup.country_it')} /> },
              { value: 'BE', disabled: locked, label: <Named flag="be" name={t('setup.country_be')} /> },
            ]}
          />
        </SettingsSection>
      )}
      <div>
        <h4 className="font-semibold">{t(italy ? 'printer.rt_title' : 'fiscaldev.be_title')}</h4>
        <Hint>{t(italy ? 'printer.rt_subtitle' : 'fiscaldev.be_subtitle')}</Hint>
      </div>
      {italy && scopeHint && <Notice tone="info">{t('printer.rt_scope_hint')}</Notice>}
      <ModeLine form={form} />
      <LockedGroup locked={locked}>
        {italy ? <ItalianFields form={form} /> : <BelgianFields form={form} />}
      </LockedGroup>
      <OutcomeLine outcome={form.outcome} />
      <div className="flex flex-wrap gap-3">
        {!locked && (
          <Button size="lg" disabled={busy !== null} onClick={() => void form.save()}>
            {t(busy === 'save' ? 'printer.saving' : 'common.save')}
          </Button>
        )}
        <Button variant="outline" size="lg" disabled={busy !== null} onClick={() => void form.test()}>
          {t(busy === 'test' ? 'printer.rt_testing' : 'printer.rt_test')}
        </Button>
        {!italy && be.sceEnabled && (
          <Button
            variant="outline"
            size="lg"
            className="h-auto min-h-12 shrink whitespace-normal"
            disabled={busy !== null}
            onClick={() => void form.exportData()}
          >
            {t('fiscaldev.be_export')}
          </Button>
        )}
      </div>
    </>
  )
}

const Named = ({ flag, name }: { flag: string; name: string }) => (
  <>
    <FlagIcon code={flag} />
    {name}
  </>
)

/** Whether what is sold counts. */
function ModeLine({ form: { country, it, be, stored } }: { form: FiscalForm }) {
  const { t } = useTranslation()
  const italy = country === 'IT'
  // With the device off there is no mode to report. This and the test below read the form's
  // current input, so the line follows a switch before it is saved.
  if (!(italy ? it.rtEnabled : be.sceEnabled)) return null
  // Italy goes by the resulting run mode, since both the protocol and the test switch bear on it;
  // Belgium has a training flag of its own.
  const isTest = italy ? rtRunMode(it.protocol, it.testOnly) === 'simulator' : be.training
  return (
    <>
      {isTest ? (
        <Notice tone="warning">{t(italy ? 'fiscaldev.mode_test' : 'fiscaldev.be_mode_training')}</Notice>
      ) : (
        <Notice tone="success">{t('fiscaldev.mode_real')}</Notice>
      )}
      {!italy && stored?.locked && <Hint>{t('fiscaldev.be_locked')}</Hint>}
    </>
  )
}
