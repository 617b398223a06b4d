/*
 * Shows the last outcome and the buttons for the printer in the editor; each button calls the
 * desk, and no state is kept here. While `busy` holds an action the buttons are disabled, and a
 * running save or test changes its label. The drawer belongs to the main printer outside a
 * kitchen, and deleting is offered for stations alone.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { OutcomeLine } from '../../ui/notice'
import type { PrinterDesk } from './use-printers'

export function PrinterActions({ desk, kitchen = false }: { desk: PrinterDesk; kitchen?: boolean }) {
  const { t } = useTranslation()
  const { busy, editor, isMain } = desk
  // A draft of type 'none' can still be saved; it merely has nothing to test.
  const hasPrinter = editor.type !== 'none'
  return (
    <>
      <OutcomeLine outcome={desk.outcome} />
      <div className="flex flex-wrap gap-3">
        <Button size="lg" disabled={busy !== null} onClick={() => void desk.save()}>
          {t(busy === 'save' ? 'printer.saving' : 'common.save')}
        </Button>
        {hasPrinter && (
          <Button variant="outline" size="lg" disabled={busy !== null} onClick={() => void desk.test()}>
            {t(busy === 'test' ? 'printer.testing' : 'printer.test')}
          </Button>
        )}
        {hasPrinter && isMain && !kitchen && (
          <Button variant="outline" size="lg" disabled={busy !== null} onClick={() => void desk.openDrawer()}>
            {t('printer.open_drawer')}
          </Button>
        )}
        {!isMain && (
          <Button
            variant="ghost"
            size="lg"
            className="ml-auto text-destructive-ink"
            disabled={busy !== null}
            onClick={desk.remove}
          >
            {t('printer.station_delete')}
          </Button>
        )}
      </div>
    </>
  )
}
