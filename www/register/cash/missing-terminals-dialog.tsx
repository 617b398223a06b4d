/*
 * Lists the terminals it is given and leaves the choice between cancel, force and retry to
 * ChoiceDialog. It keeps no state and carries out none of the three answers: the remaining props
 * go through to ChoiceDialog unchanged.
 */
import { useTranslation } from 'react-i18next'
import { formatDateTime } from '../../format/time'
import type { Answer } from '../../shell/api'
import { ChoiceDialog, type ChoiceLife } from '../dialogs/choice-dialog'

/**
 * One row of the channel's answer, so the type follows whatever that answer declares.
 */
export type Terminal = Answer<'fdm:terminals:check'>['terminals'][number]
export type TerminalChoice = 'cancel' | 'force' | 'retry'

interface MissingTerminalsProps extends ChoiceLife<TerminalChoice> {
  terminals: Terminal[]
}

/** Belgium: terminals that share this till's number, and whose sales the report would lack. */
export default function MissingTerminalsDialog({ terminals, ...life }: MissingTerminalsProps) {
  // A label Bar on terminal T2 is shown as Bar (T2); a label that is empty or equal to the id
  // leaves just the id. Without lastDataAt the text for never takes the place of the date.
  const { t } = useTranslation()
  return (
    <ChoiceDialog
      {...life}
      title={t('pos.special.term_missing_title')}
      choices={{
        cancel: { variant: 'secondary', children: t('pos.special.term_cancel') },
        force: { children: t('pos.special.term_force') },
        retry: { variant: 'default', autoFocus: true, children: t('pos.special.term_retry') },
      }}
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
    </ChoiceDialog>
  )
}
