import { type Design, type DesignSlot, validateDesign } from '@zoltpos/pos-core/designs/validate-design'
import { useEffect, useState } from 'react'
import { api } from '../shell/api'

/** The design that the back office published for this place, once it is here and only when it is sound. */
export function useDesign(slot: DesignSlot): Design | null {
  const [design, setDesign] = useState<Design | null>(null)
  useEffect(() => {
    let last = 0
    const ask = async () => {
      const mine = ++last
      try {
        const answer: unknown = await api.invoke('designs:get', slot)
        if (mine === last) setDesign(designFor(slot, answer))
      } catch {
        // What is drawn stays.
      }
    }
    setDesign(null)
    void ask()
    const stop = api.onDesignsChanged(() => void ask())
    return () => {
      last = 0
      stop()
    }
  }, [slot])
  return design
}

export function designFor(slot: DesignSlot, answer: unknown): Design | null {
  const read = answer ? validateDesign(answer) : null
  return read?.ok && read.design.slot === slot ? read.design : null
}
