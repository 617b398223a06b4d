/*
 * Lets the user choose the type of a printer and draws the fields that belong to it. Both come
 * from FAMILIES, and edits go into the draft that the desk holds.
 */
import { useTranslation } from 'react-i18next'
import { Segmented } from '../../ui/segmented'
import { SettingsSection } from '../section'
import { FAMILIES, isOnWindows } from './families'
import type { Draft } from './printer-form'
import type { PrinterDesk } from './use-printers'

const TYPES = Object.keys(FAMILIES) as Draft['type'][]

/** One printer: what it is, and how it is reached. */
export function PrinterConfigEditor({ desk, kitchen }: { desk: PrinterDesk; kitchen: boolean }) {
  const { t } = useTranslation()
  const { editor, edit } = desk
  // A family without isOffered is offered everywhere. On a kitchen display opos and k3f drop out,
  // which leaves none and escpos.
  const offered = TYPES.filter((type) => FAMILIES[type].isOffered?.(kitchen) ?? true)
  // A draft can hold a type that isn't offered here; it then gets no fields.
  const Fields = offered.includes(editor.type) ? FAMILIES[editor.type].Fields : undefined
  return (
    <>
      <SettingsSection
        label={t('printer.type')}
        hint={!kitchen && !isOnWindows() && t('printer.opos_windows')}
      >
        <Segmented
          label={t('printer.type')}
          value={editor.type}
          options={offered.map((value) => {
            const { name, label } = FAMILIES[value]
            return { value, label: label ? t(label) : name }
          })}
          onChange={(type) => edit({ ...editor, type })}
        />
      </SettingsSection>
      {Fields && <Fields desk={desk} kitchen={kitchen} />}
    </>
  )
}
