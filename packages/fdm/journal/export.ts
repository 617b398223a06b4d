/*
 * Writes a dated folder with a plain copy of the database, the whole journal, the signed reports
 * as separate files, the receipts and a readme. Rows travel one at a time from a generator through
 * a callback into an open file, so memory holds only the row ids and the current row. The callback
 * for the journal also opens the sealed values and writes the report files on the way. The counts
 * returned come from that same pass.
 */
import { mkdir, open, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { exportPlainCopy } from '@zoltpos/local-db/backup/backups'
import type { Db } from '@zoltpos/local-db/store'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { FdmTill } from '../till'

const README = (at: string) =>
  [
    'Export SCE 2.0 - ZoltPOS',
    `Date : ${at}`,
    '',
    'zoltpos.db        base SQLite complete (copie coherente, format original)',
    'fdm_events.json   journal append-only : chaque event signe (input envoye + reponse du FDM)',
    'reports/          rapports X/Z signes (input + reponse), un fichier par event R',
    'receipts.json     tickets de la caisse, relies a leur event SALE (fdm_event_id)',
    '',
  ].join('\n')

type ExportTill = Pick<FdmTill, 'db' | 'vault' | 'clock'>

/** Everything that an inspector may ask for, in a folder of its own. */
export async function exportFdmData(till: ExportTill, base: string) {
  const { db, vault, clock } = till
  const at = isoStamp(clock.now())
  // Colons aren't allowed in Windows file names, so a time such as 10:15:00 becomes 10-15-00.
  const dir = join(base, `ZoltPOS-SCE-${at.replace(/[:.]/g, '-')}`)
  // The staff's national numbers are readable in it.
  await mkdir(join(dir, 'reports'), { recursive: true, mode: 0o700 })
  await exportPlainCopy(db, join(dir, 'zoltpos.db'))

  let reports = 0
  const events = await writeList(join(dir, 'fdm_events.json'), journalRows(db), async (row) => {
    // The later members replace the sealed or textual ones spread from the row: input and result
    // become nested objects instead of JSON inside a string.
    const event = {
      ...row,
      employee_id: vault.openValue(row.employee_id) ?? '',
      input: vault.openInszIn(JSON.parse(row.input)),
      result: JSON.parse(row.result),
    }
    if (row.operation.startsWith('REPORT_')) {
      // A day can have several X reports; the total counter keeps their names apart.
      const name = `${row.booking_date}_${row.operation}_${row.total_counter}.json`
      const { input, result } = event
      await writeFile(join(dir, 'reports', name), JSON.stringify({ input, result }, null, 2))
      reports++
    }
    return event
  })
  await writeList(join(dir, 'receipts.json'), receiptRows(db), async (row) => row)
  await writeFile(join(dir, 'LISEZMOI.txt'), README(at))
  return { dir, events, reports }
}

/**
 * Names just the columns that the export works with. The query selects all of them, and the spread
 * carries the rest into the file.
 */
interface JournalRow {
  operation: string
  booking_date: string
  total_counter: number
  employee_id: string
  input: string
  result: string
}

/** Read one by one, in the order of a list of rows: a year's journal doesn't fit into memory at once. */
const rowsOf = function* <T>(db: Db, list: string, one: string) {
  // Only the row ids are loaded together; this fixes the order before the first full row is read.
  const rows = db.prepare<{ row: number }>(list).all()
  for (const { row } of rows) {
    // A row that has gone since the ids were listed is passed over.
    const found = db.prepare<T>(one).get(row)
    if (found) yield found
  }
}

/**
 * The rowid settles the order where two events have the same total counter, as simulated and real
 * ones may.
 */
const journalRows = (db: Db) =>
  rowsOf<JournalRow>(
    db,
    'SELECT rowid AS row FROM fdm_events ORDER BY total_counter, rowid',
    'SELECT * FROM fdm_events WHERE rowid = ?',
  )

/**
 * A receipt without a sale in the journal is still listed, with a null fdm_event_id.
 */
const receiptRows = (db: Db) =>
  rowsOf(
    db,
    'SELECT rowid AS row FROM receipts ORDER BY created_at, rowid',
    `SELECT r.*, (SELECT id FROM fdm_events e WHERE e.receipt_id = r.id AND e.operation = 'SALE' LIMIT 1)
       AS fdm_event_id FROM receipts r WHERE r.rowid = ?`,
  )

/** A JSON list, written one by one; answers how many. */
async function writeList<T>(file: string, rows: Iterable<T>, entryOf: (row: T) => Promise<unknown>) {
  // Readable by its owner only, as the journal contains opened national numbers. An existing file
  // is emptied first.
  const target = await open(file, 'w', 0o600)
  let count = 0
  try {
    await target.write('[')
    for (const row of rows) {
      // Every line of the entry is indented by two spaces to sit inside the outer list.
      const text = JSON.stringify(await entryOf(row), null, 2).replace(/^/gm, '  ')
      // The comma goes before each entry except the first, so no look-ahead is needed to know
      // which one is last.
      await target.write(`${count > 0 ? ',' : ''}\n${text}`)
      count++
    }
    // Without rows the file reads '[]'; with some, the bracket gets a line of its own.
    await target.write(count > 0 ? '\n]\n' : ']\n')
  } finally {
    // Also runs when an entry fails; the error then passes on and the file stays without its
    // closing bracket.
    await target.close()
  }
  return count
}
