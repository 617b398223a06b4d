import { createContext, type ReactNode, useContext, useEffect, useState } from 'react'
import { REST_MS, whenHandRests } from './resting-hand'

const UnreadContext = createContext(false)

/** What is drawn here can't have been read yet: no tap is meant for it. */
export const useUnread = () => useContext(UnreadContext)

/** For what comes by itself: under a hand that works it would be answered unread. It waits until that has rested. */
export function Unasked({ children }: { children: ReactNode }) {
  const [stage, setStage] = useState<'waiting' | 'unread' | 'read'>('waiting')
  useEffect(() => {
    if (stage === 'waiting') return whenHandRests(() => setStage('unread'))
    if (stage === 'read') return
    const timer = setTimeout(() => setStage('read'), REST_MS)
    return () => clearTimeout(timer)
  }, [stage])
  return stage !== 'waiting' && <UnreadContext value={stage === 'unread'}>{children}</UnreadContext>
}
