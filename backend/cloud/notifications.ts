/*
 * Reads one staff member's unread notices from the till's own database, newest first and at most
 * 50 of them.
 */
import type { Db } from '@zoltpos/local-db/store'

export interface StaffNotice {
  id: string
  type: string
  title: string
  body: string | null
  related_id: string | null
  created_at: string
}

export function unreadNotices(db: Db, staffId: string): StaffNotice[] {
  try {
    return db
      .prepare<StaffNotice>(
        `SELECT id, type, title, body, related_id, created_at FROM cloud_notifications
         WHERE pos_employee_id = ? AND read_at IS NULL ORDER BY created_at DESC LIMIT 50`,
      )
      .all(String(staffId ?? ''))
  } catch {
    // A failing query, for instance because the table isn't there, looks to the caller just like
    // having no notices.
    return []
  }
}
