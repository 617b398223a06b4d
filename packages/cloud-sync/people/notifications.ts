/*
 * Serves a staff member's unread notices from the local store and marks them read there first,
 * then tells the back office in the background.
 */
import type { Db } from '@zoltpos/local-db/store'
import type { Till } from '@zoltpos/till/till'

interface StaffNotice {
  id: string
  type: string
  title: string
  body: string | null
  related_id: string | null
  created_at: string
}

/**
 * At most the 50 newest; older ones move up as these are read.
 */
export const unreadNotices = (db: Db, staffId: string): StaffNotice[] =>
  db
    .prepare<StaffNotice>(
      `SELECT id, type, title, body, related_id, created_at FROM cloud_notifications
       WHERE pos_employee_id = ? AND read_at IS NULL ORDER BY created_at DESC LIMIT 50`,
    )
    .all(String(staffId ?? ''))

/** A notice keeps the time at which it was first read. */
export function markNotificationsRead({ db, cloud }: Till, ids: string[]) {
  if (ids.length === 0) return
  db.write((tx) => {
    const mark = tx.prepare(
      "UPDATE cloud_notifications SET read_at = datetime('now') WHERE id = ? AND read_at IS NULL",
    )
    for (const id of ids) mark.run(String(id))
  })
  // Sends every id it was given, also those that were already read here.
  void cloud.request({ method: 'POST', path: '/api/pos/notifications/read', body: { ids }, background: true })
}
