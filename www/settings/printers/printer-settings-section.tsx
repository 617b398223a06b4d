/*
 * Puts the printer settings on one page for a till, or in a single card for a kitchen display. One
 * desk from `usePrinters` is shared by the main printer's card and the station card, so selecting
 * in one closes the editor in the other. The locked groups are read once on mount and decide which
 * cards are read-only. The fiscal form reports back through `setRt`, which decides whether the
 * courtesy switch appears.
 */
import { Printer, Receipt, ShieldCheck } from 'lucide-react'
import { type Ref, useEffect, useImperativeHandle, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'
import { useFlag } from '../../state/config'
import { COURTESY_RECEIPT_KEY, courtesyReceiptEnabled, isRtActive } from '../../state/receipt-delivery'
import { ListRow } from '../../ui/list-row'
import { Switch } from '../../ui/switch'
import { FiscalDeviceForm } from '../fiscal/fiscal-device-form'
import { Hint, SettingsCard } from '../section'
import { PrinterConfigEditor } from './config-editor'
import { printerSummary } from './families'
import { LockedGroup, SyncedNotice } from './locked-group'
import { PrinterActions } from './printer-actions'
import { MAIN_STATION_ID } from './printer-form'
import { StationCard } from './station-card'
import { usePrinters } from './use-printers'

interface PrinterSettingsProps {
  /** A kitchen display has one printer, for its tickets. */
  variant?: 'till' | 'kds'
  hideFiscal?: boolean
  saveRef?: Ref<{ saveAll(): Promise<boolean> }>
}

export function PrinterSettingsSection({ variant = 'till', hideFiscal, saveRef }: PrinterSettingsProps) {
  const { t } = useTranslation()
  const desk = usePrinters()
  const groups = useLockedGroups()
  // Until the answer is there the printer cards treat nothing as locked; `groups` stays null so
  // that the fiscal form can wait.
  const locked = groups ?? []
  // Filled by the fiscal form. With `hideFiscal` that form isn't rendered and these starting
  // values stay.
  const [rt, setRt] = useState({ rtEnabled: false, protocol: 'custom_k3f' })
  // Without a dependency list the handle is renewed after each render, so `saveAll` sees the
  // current drafts and locks instead of those from the first render.
  useImperativeHandle(saveRef, () => ({ saveAll: () => desk.saveAll(locked) }))

  // This return has to stay below the hooks, which must run in the same order for both variants.
  if (variant === 'kds') {
    return (
      <SettingsCard
        title={t('kds.setup.printer_title')}
        hint={t('kds.setup.printer_subtitle')}
        icon={Printer}
      >
        <PrinterConfigEditor desk={desk} kitchen />
        <PrinterActions desk={desk} kitchen />
      </SettingsCard>
    )
  }
  const courtesyLocked = locked.includes('courtesy')
  const fiscalLocked = locked.includes('fiscal')
  return (
    <>
      <Hint>{t('printer.intro')}</Hint>
      <SettingsCard title={t('printer.courtesy_title')} hint={t('printer.courtesy_subtitle')} icon={Receipt}>
        {courtesyLocked && <SyncedNotice />}
        <ListRow
          className="border"
          title={t('printer.station_main')}
          detail={printerSummary(desk.main)}
          selected={desk.isMain}
          onClick={() => desk.select(MAIN_STATION_ID)}
        />
        <LockedGroup locked={courtesyLocked}>
          {desk.isMain && (
            <>
              <PrinterConfigEditor desk={desk} kitchen={false} />
              <PrinterActions desk={desk} />
            </>
          )}
          {isRtActive(rt.rtEnabled, rt.protocol) && <CourtesySwitch />}
        </LockedGroup>
      </SettingsCard>
      {!hideFiscal && (
        <SettingsCard title={t('setup.fiscal_title')} icon={ShieldCheck}>
          {fiscalLocked && <SyncedNotice />}
          {/* A Belgian till would take its profile while the lock isn't known. */}
          {groups && <FiscalDeviceForm locked={fiscalLocked} scopeHint onRtChange={setRt} />}
        </SettingsCard>
      )}
      <StationCard desk={desk} locked={locked.includes('stations')} />
    </>
  )
}

/** The groups of settings that the back office keeps the same on every till; null until they are known. */
function useLockedGroups(): string[] | null {
  const [locked, setLocked] = useState<string[] | null>(null)
  useEffect(() => {
    api
      .getSetting('sync.printer_locked_groups')
      .then((text) => {
        // A stored '["stations"]' locks the stations, and null is read as '[]'. Valid JSON that
        // isn't a list gives an empty list too, and broken JSON throws into the catch below with
        // the same result. The state therefore leaves null even after a failure, and the fiscal
        // form gets rendered.
        const groups: unknown = JSON.parse(text ?? '[]')
        setLocked(Array.isArray(groups) ? groups.map(String) : [])
      })
      .catch(() => setLocked([]))
  }, [])
  return locked
}

/** Italy's fiscal printer already hands the customer a document. */
function CourtesySwitch() {
  const { t } = useTranslation()
  const italy = useFlag('module.fiscal_it')
  const [stored, setStored] = useState<string | null>(null)
  useEffect(() => void api.getSetting(COURTESY_RECEIPT_KEY).then(setStored, () => {}), [])
  return (
    <Switch
      on={courtesyReceiptEnabled(stored, italy)}
      label={t('printer.courtesy_auto')}
      hint={t('printer.courtesy_auto_hint')}
      onChange={(on) => {
        // The switch moves before the write has finished. It is stored right here as '1' or '0',
        // apart from the desk's save button.
        setStored(on ? '1' : '0')
        void api.setSetting(COURTESY_RECEIPT_KEY, on ? '1' : '0').catch(() => {})
      }}
    />
  )
}
