import { TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatDateTime } from '../../format/time'
import type { Answer } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import type { DialogLife } from '../dialogs/dialogs'

export type Terminal = Answer<'fdm:terminals:check'>['terminals'][number]
export type TerminalChoice = 'cancel' | 'force' | 'retry'

interface MissingTerminalsProps extends DialogLife {
  terminals: Terminal[]
  onChoice: (choice: TerminalChoice) => void
}

/** Belgium: terminals that share this till's number, and whose sales the report would lack. */
export default function MissingTerminalsDialog({ terminals, onChoice, onClose }: MissingTerminalsProps) {
  const { t } = useTranslation()
  const choose = (choice: TerminalChoice) => () => {
    onClose()
    onChoice(choice)
  }
  return (
    <Dialog
      on="dialog"
      role="alertdialog"
      width="md"
      icon={<TriangleAlert className="size-6 shrink-0 text-warning-ink" aria-hidden />}
      title={t('pos.special.term_missing_title')}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={choose('cancel')}>
            {t('pos.special.term_cancel')}
          </Button>
          <Button variant="outline" size="lg" onClick={choose('force')}>
            {t('pos.special.term_force')}
          </Button>
          <Button size="lg" autoFocus onClick={choose('retry')}>
            {t('pos.special.term_retry')}
          </Button>
        </>
      }
    >
      <p>{t('pos.special.term_missing_body')}</p>
      <ul className="my-4 list-disc rounded-lg bg-muted py-3 pr-4 pl-9 font-medium">
        {terminals.map(({ terminalId, label, lastDataAt }) => (
          <li key={terminalId}>
            {t('pos.special.term_missing_line', {
              terminal: label && label !== terminalId ? `${label} (${terminalId})` : terminalId,
              date: lastDataAt ? formatDateTime(lastDataAt) : t('pos.special.term_missing_never'),
            })}
          </li>
        ))}
      </ul>
      <p className="text-sm text-muted-foreground">{t('pos.special.term_missing_force_hint')}</p>
    </Dialog>
  )
}
