/*
 * Shows a dialog with a QR code for each table in the floor store and hands it to the browser's
 * print. The company id is read from the settings once when the dialog mounts, and the codes and
 * the print button wait for it. Each code holds an address built from that id and the table's id
 * and name.
 */
import { Printer } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { QrImage } from '../ui/qr-image'
import { useFloorStore } from './floor'
import './qr-sheet.css'

/** Where guests order from their table. */
const SELF_ORDER_BASE = 'https://order.zoltpos.example'

function selfOrderAddress(companyId: string, table: { id: string; name: string }) {
  // Encoding keeps a name from breaking the query: "Bar & 1" becomes "Bar%20%26%201", where a bare
  // & would start another parameter.
  const [c, id, name] = [companyId, table.id, table.name].map(encodeURIComponent)
  return `${SELF_ORDER_BASE}/?c=${c}&t=${id}&tn=${name}`
}

/** A page to print, cut and stick: one code for each table. */
export default function SelfOrderQrSheet({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const tables = useFloorStore((floor) => floor.tables)
  // Null means still loading, an empty string means no company, and other text is the id.
  const [companyId, setCompanyId] = useState<string | null>(null)
  useEffect(() => {
    // A missing setting and a failed read both become the empty string, so the dialog does not
    // stay on its loading text.
    api.getSetting('cloud.company_id').then(
      (id) => setCompanyId(id ?? ''),
      () => setCompanyId(''),
    )
  }, [])
  return (
    <Dialog
      width="xl"
      title={t('selforder.qr_modal_title')}
      onClose={onClose}
      closeLabel={t('common.close')}
      className="printed-sheet"
      footer={
        <Button size="lg" disabled={!companyId} onClick={() => window.print()}>
          <Printer className="size-5" />
          {t('selforder.qr_print')}
        </Button>
      }
    >
      {companyId === null && <p className="py-8 text-center">{t('common.loading')}</p>}
      {companyId === '' && <p className="py-8 text-center">{t('selforder.qr_no_company')}</p>}
      {companyId && (
        <>
          <p className="unprinted mb-4 text-muted-foreground">{t('selforder.qr_hint')}</p>
          <ul className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-4">
            {tables.map((table) => (
              <TableQrCard key={table.id} name={table.name} address={selfOrderAddress(companyId, table)} />
            ))}
          </ul>
        </>
      )}
    </Dialog>
  )
}

const TableQrCard = ({ name, address }: { name: string; address: string }) => (
  <li className="flex break-inside-avoid flex-col items-center gap-2 rounded-xl border p-3">
    <QrImage text={address} size={180} alt={name} />
    <span className="max-w-full truncate text-lg font-semibold">{name}</span>
  </li>
)
