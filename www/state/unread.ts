import type { FiscalMessage, MissedTicket, ZAutoStatus } from '@zoltpos/pos-core/events'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { useDialogStore } from './dialogs'

export interface News {
  kind: 'info' | 'error'
  message: string
}

interface Unread {
  news: readonly News[]
  fiscalMessages: FiscalMessage[]
  missedTickets: readonly MissedTicket[]
  closure: ZAutoStatus | null
}

/**
 * What comes by itself and has to be read, until somebody says that they have. It is told once, so a page that is loaded
 * anew keeps it.
 */
export const useUnreadStore = create<Unread>()(
  persist((): Unread => ({ news: [], fiscalMessages: [], missedTickets: [], closure: null }), {
    name: 'zoltpos-unread',
  }),
)

export function uiNews(kind: News['kind'], message: string) {
  // The cashier was refused for the same reason, and reads it.
  if (useDialogStore.getState().dialog?.message === message) return
  useUnreadStore.setState(({ news }) => ({
    news: [...news.filter((known) => known.message !== message), { kind, message }],
  }))
}
