/*
 * Reads a staff member's photo from a setting keyed by the id and writes changes back there.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '../shell/api'

const keyOf = (staffId: string) => `staff.photo.${staffId}`

/** A staff member's photo as an address, and how to change it; null removes it. */
export function useStaffPhoto(staffId: string | undefined) {
  const [photo, setPhoto] = useState<string | null>(null)
  useEffect(() => {
    setPhoto(null)
    if (!staffId) return
    // Set on cleanup, so a slow answer for one person can't show up under the next.
    let gone = false
    api.getSetting(keyOf(staffId)).then(
      (value: string | null) => {
        if (!gone) setPhoto(value?.startsWith('data:image/') ? value : null)
      },
      () => {},
    )
    return () => {
      gone = true
    }
  }, [staffId])

  const change = useCallback(
    async (value: string | null) => {
      if (!staffId) return
      // The photo on screen changes only after the write has succeeded; a failure reaches the
      // caller.
      await api.setSetting(keyOf(staffId), value ?? '')
      setPhoto(value)
    },
    [staffId],
  )
  return [photo, change] as const
}
