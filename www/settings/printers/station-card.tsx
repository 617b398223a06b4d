/*
 * Lets somebody pick, add, rename and set up the stations, all through the desk shared with the
 * main printer's card. Picking a station puts its config in the desk's editor, and the editor and
 * actions below then work on that draft. Name and destination go through `changeStation` straight
 * into the station's own record, while the printer config stays in the editor until it is folded
 * back. A lock covers the picker and the add button as well as the fields.
 */
import { ChefHat, Plus } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Field, TextField } from '../../ui/field'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { TouchSelect } from '../../ui/touch-select'
import { Hint, SettingsCard, SettingsSection } from '../section'
import { PrinterConfigEditor } from './config-editor'
import { LockedGroup, SyncedNotice } from './locked-group'
import { PrinterActions } from './printer-actions'
import { MAIN_STATION_ID, type Station } from './printer-form'
import type { PrinterDesk } from './use-printers'

/** Printers beside the till's own: each serves one destination. */
export function StationCard({ desk, locked }: { desk: PrinterDesk; locked: boolean }) {
  const { t } = useTranslation()
  // While the main printer is selected no station has that id, so this is undefined: the picker
  // shows its empty option and the fields below are left out. Choosing the empty option gives '',
  // which `||` turns into MAIN_STATION_ID, so the main printer comes back into the editor. There
  // is thus no state in which nothing is selected.
  const station = desk.stations.find(({ id }) => id === desk.selected)
  return (
    <SettingsCard title={t('printer.stations_title')} hint={t('printer.stations_subtitle')} icon={ChefHat}>
      <Notice tone="info" title={t('printer.kds_note_title')}>
        {t('printer.kds_note_body')}
      </Notice>
      {locked && <SyncedNotice />}
      <LockedGroup locked={locked}>
        <div className="flex items-end gap-3">
          <Field label={t('printer.station_select')} className="min-w-0 flex-1">
            {(control) => (
              <TouchSelect
                {...control}
                value={station?.id ?? ''}
                onChange={({ target }) => desk.select(target.value || MAIN_STATION_ID)}
              >
                <option value="">{t('printer.station_none_selected')}</option>
                {desk.stations.map(({ id, name }) => (
                  <option key={id} value={id}>
                    {name}
                  </option>
                ))}
              </TouchSelect>
            )}
          </Field>
          <Button variant="outline" className="h-touch" onClick={desk.add}>
            <Plus className="size-5" aria-hidden />
            {t('printer.station_add')}
          </Button>
        </div>
        <Hint>{t('printer.station_hint')}</Hint>
        {station && (
          <>
            <Field label={t('printer.station_name')}>
              {(control) => (
                <TextField
                  {...control}
                  value={station.name}
                  onChange={({ target }) => desk.changeStation({ name: target.value })}
                />
              )}
            </Field>
            <SettingsSection label={t('printer.station_target')}>
              <Segmented<Station['target']>
                label={t('printer.station_target')}
                value={station.target}
                onChange={(target) => desk.changeStation({ target })}
                options={[
                  { value: 'kitchen', label: t('printer.target_kitchen') },
                  { value: 'bar', label: t('printer.target_bar') },
                  { value: 'receipt', label: t('printer.target_receipt') },
                ]}
              />
            </SettingsSection>
            <PrinterConfigEditor desk={desk} kitchen={false} />
            <PrinterActions desk={desk} />
          </>
        )}
      </LockedGroup>
    </SettingsCard>
  )
}
