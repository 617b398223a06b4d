/*
 * Describes each kind of printer in one table: its name, its address, where it is offered and the
 * component that edits it. The editor builds its choices from this table, and printerSummary makes
 * a one-line description from it. The field components share one pattern: they read the draft
 * `editor` from the desk, fill gaps for display, and pass a whole new draft to `edit`. Scanning
 * and detecting belong to the desk as well; the components only start them and show what was
 * found.
 */
import { PRINTER_MODELS } from '@zoltpos/pos-core/printer-models'
import { Search } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../../shell/i18n/keys'
import { Button } from '../../ui/button'
import { Field, TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Segmented } from '../../ui/segmented'
import { Switch } from '../../ui/switch'
import { TouchSelect } from '../../ui/touch-select'
import { Hint, SettingsSection } from '../section'
import { type Draft, ESCPOS_DEFAULTS, OPOS_DEFAULTS } from './printer-form'
import type { PrinterDesk } from './use-printers'

/**
 * The user agent is asked only when the platform is empty. "Win32" matches, "Linux x86_64"
 * doesn't.
 */
export const isOnWindows = () => /win/i.test(navigator.platform || navigator.userAgent)

interface FieldsProps {
  desk: PrinterDesk
  /** A kitchen display only prints tickets. */
  kitchen: boolean
}

interface Family {
  name: string
  /** What the choice is called, where the name says too little. */
  label?: TextKey
  /**
   * The part of the draft that tells one printer from another of the same family. Undefined or
   * empty is left out of the summary.
   */
  address?: (draft: Draft) => string | undefined
  /**
   * A family without it, such as none, has nothing to set up beyond its type.
   */
  Fields?: (props: FieldsProps) => ReactNode
  /** Without it everywhere. */
  isOffered?: (kitchen: boolean) => boolean
}

/** Every kind of printer, as it is set up; the compiler finds the one that is forgotten here. */
export const FAMILIES: Record<Draft['type'], Family> = {
  none: { name: '', label: 'printer.type_none' },
  escpos: { name: 'ESC/POS', address: ({ escpos }) => escpos?.address, Fields: EscPosFields },
  opos: {
    name: 'OPOS',
    address: ({ opos }) => opos?.deviceName,
    Fields: OposFields,
    // Both conditions count: a kitchen display doesn't get OPOS even on Windows.
    isOffered: (kitchen) => !kitchen && isOnWindows(),
  },
  k3f: {
    name: 'K3F',
    label: 'printer.type_k3f_nonfiscal',
    address: ({ k3f }) => k3f?.host,
    Fields: K3fFields,
    isOffered: (kitchen) => !kitchen,
  },
}

/**
 * Joins name and address and skips what is empty. An escpos printer on COM3 gives "ESC/POS ·
 * COM3", an OPOS one without a device name just "OPOS". With type none both parts are empty, and
 * the dash stands in.
 */
export function printerSummary(draft: Draft): string {
  // What is stored may name a family that this version doesn't know.
  const family: Family | undefined = FAMILIES[draft.type]
  return [family?.name, family?.address?.(draft)].filter(Boolean).join(' · ') || '—'
}

const Pair = ({ children }: { children: ReactNode }) => (
  <div className="grid gap-4 sm:grid-cols-2">{children}</div>
)

/**
 * This and the other field components have to stay function declarations: FAMILIES names them
 * while the module loads, above the place where they are written, and a const would not be ready
 * by then.
 */
function K3fFields({ desk: { editor, edit } }: FieldsProps) {
  const { t } = useTranslation()
  // Undefined until something is typed. An edit of the port puts an empty host in first and
  // spreads the existing settings over it, so the result has a host in either case. The port is
  // kept as a number: "9100" becomes 9100, while an empty, zero or unreadable entry becomes
  // undefined and shows as an empty field.
  const { k3f } = editor
  return (
    <>
      <Pair>
        <Field label={t('printer.rt_host')}>
          {(control) => (
            <TextField
              {...control}
              placeholder="192.168.1.100"
              value={k3f?.host ?? ''}
              onChange={({ target }) => edit({ ...editor, k3f: { ...k3f, host: target.value } })}
            />
          )}
        </Field>
        <Field label={t('printer.rt_port')}>
          {(control) => (
            <TextField
              {...control}
              inputMode="numeric"
              placeholder="9100"
              value={k3f?.port ?? ''}
              onChange={({ target }) =>
                edit({ ...editor, k3f: { host: '', ...k3f, port: Number(target.value) || undefined } })
              }
            />
          )}
        </Field>
      </Pair>
      <Hint>{t('printer.k3f_station_hint')}</Hint>
    </>
  )
}

/**
 * Examples only, one for each interface. They appear as the placeholder and in the hint, and are
 * not written into the draft.
 */
const ADDRESSES = {
  tcp: 'tcp://192.168.1.100:9100',
  usb: '/dev/usb/lp0',
  serial: 'COM3',
  printer: 'printer:RECEIPT',
}
/**
 * The keys are the values of `width`, the texts only label them. 42 and 48 share a label, so an
 * option shows both. Object keys and option values are strings, which is why the choice goes
 * through Number() before it is kept.
 */
const PAPER = { 32: '58mm', 42: '80mm', 48: '80mm' }

/**
 * A change of interface leaves the address as it was, so the text typed for the old one stays
 * until it is replaced; a click on a scanned printer replaces it with a full tcp address. The
 * drawer pin is a number in the draft but a string in the control, and anything other than 5 shows
 * as pin 2.
 */
function EscPosFields({ desk, kitchen }: FieldsProps) {
  const { t } = useTranslation()
  const { editor, edit, busy, found, scan } = desk
  // The defaults fill only what the draft lacks, because the later spread wins.
  const printer = { ...ESCPOS_DEFAULTS, ...editor.escpos }
  // Writes the merged printer back, not just the patch: the first edit of the width also puts the
  // default model and interface into the draft.
  const change = (patch: Partial<NonNullable<Draft['escpos']>>) =>
    edit({ ...editor, escpos: { ...printer, ...patch } })
  const ex = ADDRESSES[printer.interface]
  return (
    <>
      <SettingsSection label={t('printer.interface')}>
        <Segmented
          label={t('printer.interface')}
          value={printer.interface}
          onChange={(value) => change({ interface: value })}
          options={[
            { value: 'tcp', label: t('printer.if_tcp') },
            { value: 'usb', label: 'USB' },
            { value: 'serial', label: t('printer.if_serial') },
            { value: 'printer', label: t('printer.if_printer') },
          ]}
        />
      </SettingsSection>
      <Field label={t('printer.address')} hint={t('printer.address_hint', { ex })}>
        {(control) => (
          <TextField
            {...control}
            className="font-mono"
            placeholder={ex}
            value={printer.address}
            onChange={({ target }) => change({ address: target.value })}
          />
        )}
      </Field>
      {printer.interface === 'tcp' && (
        <>
          <Button variant="outline" className="h-12" disabled={busy !== null} onClick={scan}>
            <Search className="size-5" aria-hidden />
            {t(busy === 'scan' ? 'printer.scanning' : 'printer.scan')}
          </Button>
          {found.map(({ ip, port, name }) => (
            <ListRow
              key={`${ip}:${port}`}
              className="border"
              title={name || `${ip}:${port}`}
              trailing={<span className="text-sm font-medium text-primary-ink">{t('printer.scan_use')}</span>}
              onClick={() => change({ address: `tcp://${ip}:${port}` })}
            />
          ))}
          <Hint>{t('printer.scan_hint')}</Hint>
          <Switch
            on={printer.dedicated === true}
            label={t('printer.dedicated_label')}
            hint={t('printer.dedicated_hint')}
            onChange={(dedicated) => change({ dedicated })}
          />
        </>
      )}
      <Pair>
        <Field label={t('printer.model')}>
          {(control) => (
            <TouchSelect
              {...control}
              value={printer.model}
              onChange={({ target }) => change({ model: target.value })}
            >
              {PRINTER_MODELS.map((model) => (
                <option key={model} value={model}>
                  {model}
                </option>
              ))}
            </TouchSelect>
          )}
        </Field>
        <Field label={t('printer.width')}>
          {(control) => (
            <TouchSelect
              {...control}
              value={printer.width}
              onChange={({ target }) => change({ width: Number(target.value) })}
            >
              {Object.entries(PAPER).map(([width, paper]) => (
                <option key={width} value={width}>{`${width} — ${paper}`}</option>
              ))}
            </TouchSelect>
          )}
        </Field>
      </Pair>
      {!kitchen && (
        <SettingsSection label={t('printer.drawer_pin')}>
          <Segmented<'2' | '5'>
            label={t('printer.drawer_pin')}
            value={printer.drawerPin === 5 ? '5' : '2'}
            onChange={(pin) => change({ drawerPin: Number(pin) })}
            options={[
              { value: '2', label: 'Pin 2' },
              { value: '5', label: 'Pin 5' },
            ]}
          />
        </SettingsSection>
      )}
    </>
  )
}

/**
 * Names that were detected are offered as suggestions under the text field, and any other name can
 * still be typed. The button is disabled while the desk is busy with any action, not just with
 * detecting.
 */
function OposFields({ desk }: FieldsProps) {
  const { editor, edit, busy, detected, detect } = desk
  const { t } = useTranslation()
  // Ties the text field to its datalist; a generated id stays unique even if the component is
  // mounted twice.
  const names = useId()
  const device = { ...OPOS_DEFAULTS, ...editor.opos }
  // As with ESC/POS, the first edit stores the defaults along with the field that changed.
  const change = (patch: Partial<typeof device>) => edit({ ...editor, opos: { ...device, ...patch } })
  return (
    <>
      <SettingsSection label={t('printer.opos_class')}>
        <Segmented
          label={t('printer.opos_class')}
          value={device.deviceClass}
          onChange={(deviceClass) => change({ deviceClass })}
          options={[
            { value: 'POSPrinter', label: t('printer.opos_printer') },
            { value: 'CashDrawer', label: t('printer.opos_drawer') },
            { value: 'Scanner', label: 'Scanner' },
          ]}
        />
      </SettingsSection>
      <div className="flex items-end gap-3">
        <Field label={t('printer.opos_name')} className="flex-1">
          {(control) => (
            <TextField
              {...control}
              className="font-mono"
              placeholder="EPSON_TM-T88"
              list={names}
              value={device.deviceName}
              onChange={({ target }) => change({ deviceName: target.value })}
            />
          )}
        </Field>
        <Button variant="outline" className="h-touch" disabled={busy !== null} onClick={detect}>
          {t('printer.detect')}
        </Button>
        <datalist id={names}>
          {detected.map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
      </div>
    </>
  )
}
