/*
 * Gathers the messages of the fiscal module in the unread store and shows them all in one dialog.
 * Each delivery is merged into the list, which redraws an open dialog with the additions. The
 * acknowledgement empties the list, and that alone takes the dialog away.
 */
import type { FiscalMessage } from '@zoltpos/pos-core/events'
import { Info, TriangleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { fiscalMessageText, mergeFdmMessages } from '../state/fiscal-messages'
import { useUnreadStore } from '../state/unread'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Unasked } from '../ui/unasked'

/**
 * Merges into the list as it stands at that moment, so deliveries in quick succession don't
 * overwrite each other. A message with the same code and text as a listed one isn't added again.
 */
const keep = (incoming: FiscalMessage[]) =>
  useUnreadStore.setState(({ fiscalMessages }) => ({
    fiscalMessages: mergeFdmMessages(fiscalMessages, incoming),
  }))

/** Collects what the fiscal module wants to be read, until somebody says that they have. */
export function FdmMessagesHost() {
  const messages = useUnreadStore((unread) => unread.fiscalMessages)
  // Subscribes here and not in the dialog, which exists only once there is a message. What the
  // subscription returns serves React as the clean-up.
  useEffect(() => api.onFdmMessages(keep), [])
  return (
    messages.length > 0 && (
      <Unasked>
        <FdmMessagesDialog
          messages={messages}
          onAck={() => useUnreadStore.setState({ fiscalMessages: [] })}
        />
      </Unasked>
    )
  )
}

function FdmMessagesDialog({ messages, onAck }: { messages: FiscalMessage[]; onAck: () => void }) {
  const { t } = useTranslation()
  // One message with another prefix is enough for the general title and its explanation. The list
  // is never empty here, where `every` would be true.
  const isPrinter = messages.every(({ code }) => code.startsWith('ZOLT_RT_'))
  return (
    <Dialog
      on="fiscalMessages"
      role="alertdialog"
      width="md"
      title={t(isPrinter ? 'fdm_messages.title_rt' : 'fdm_messages.title')}
      footer={
        <Button size="lg" onClick={onAck}>
          {t('fdm_messages.ack')}
        </Button>
      }
    >
      {!isPrinter && <p className="text-muted-foreground">{t('fdm_messages.body')}</p>}
      <ul className="mt-4 flex flex-col gap-2.5">
        {messages.map((message, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows.
          <li key={at} className="flex gap-3 rounded-xl border px-4 py-3">
            {message.level === 'warning' ? (
              <TriangleAlert className="mt-0.5 size-5 shrink-0 text-warning-ink" />
            ) : (
              <Info className="mt-0.5 size-5 shrink-0 text-info-ink" />
            )}
            <p data-selectable className="min-w-0 break-words">
              {fiscalMessageText(message, translator.t)}
              <span className="mt-0.5 block text-xs text-muted-foreground">{message.code}</span>
            </p>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
