/*
 * Keeps the combos of the till and the back office the same in both directions. A sync fetches the
 * remote list, compares local combos with their agreed fingerprints, and pushes local changes
 * before it takes anything over. Each accepted push and each adopted list writes new fingerprints
 * under the same setting, in the transaction that goes with it. The queue at the end only pushes
 * and counts; it fetches nothing.
 */
import { randomUUID } from 'node:crypto'
import { refreshCatalogSoon } from '@zoltpos/integrity/catalogue'
import { AGREED_MENUS, noteAccepted } from '@zoltpos/integrity/own-prices'
import { insertRow, knownId, upsertRow } from '@zoltpos/local-db/insert'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import {
  type Fields,
  numberOr,
  priceOr,
  recordsOf,
  textOf,
  textOrNull,
  translationsOf,
  trimmedOrNull,
} from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverTogether } from '../line/delivery'
import { asking, writeAnswer } from '../line/question'
import type { Queue } from '../line/queue'
import { isAbout } from '../line/refusals'

// Fixed menus are edited here and in the back office. What both last agreed on is remembered as one fingerprint for
// each combo; a combo that differs from its own has a change to send, and until then no pull touches it.

interface LocalCombo {
  id: string
  name: string
  price: number
  vat_rate: number
  description: string | null
  items: { product_id: string | null; product_name: string; qty: number }[]
}

/**
 * A missing VAT rate reads as 10, the same default that writeCombo stores. Ended combos are left
 * out, which is how localComboChanges finds deletions.
 */
function readLocalCombos(db: Db): LocalCombo[] {
  const items = db.prepare<Fields>('SELECT * FROM combo_items WHERE combo_id = ? ORDER BY rowid')
  return db
    .prepare<Fields>('SELECT * FROM combos WHERE active = 1 ORDER BY rowid')
    .all()
    .map((combo) => ({
      id: textOf(combo.id),
      name: textOf(combo.name),
      price: numberOf(combo.price),
      vat_rate: numberOr(combo.vat_rate, 10),
      description: textOrNull(combo.description),
      items: items.all(textOf(combo.id)).map(normComboItem),
    }))
}

/**
 * Rounds to thousandths, so 0.33333 becomes 0.333; a missing, zero or negative quantity becomes 1.
 * Reading, comparing and writing all go through here, so that one item gives the same values
 * everywhere.
 */
const normComboItem = (item: Fields) => {
  const qty = numberOr(item.qty, 0)
  return {
    product_id: textOrNull(item.product_id),
    product_name: textOf(item.product_name),
    qty: qty > 0 ? Math.round(qty * 1000) / 1000 : 1,
  }
}

/**
 * Items are sorted, so their order makes no difference; one Margherita without an article id gives
 * "|Margherita|1". Section, menu price, SKU and translations aren't part of it, so a difference in
 * those alone is no change to send. Any change to this format makes every stored fingerprint
 * differ, and all combos would go up again.
 */
const comboFingerprint = (combo: Fields | LocalCombo): string =>
  JSON.stringify([
    textOf(combo.name),
    r2(numberOf(combo.price)),
    r2(numberOf(combo.vat_rate)),
    textOrNull(combo.description),
    (recordsOf(combo.items) ?? [])
      .map(normComboItem)
      .map(({ product_id, product_name, qty }) => `${product_id ?? ''}|${product_name}|${qty}`)
      .sort(),
  ])

const agreedCombos = (db: Db) => storedRecord(readSetting(db, AGREED_MENUS))

/**
 * Without a stored agreement, `known` is false and the total is 0 even if there are combos, so
 * callers have to look at `known` and `all` as well. A combo that was never agreed on has no entry
 * and counts as an upsert.
 */
export function localComboChanges(db: Db) {
  const all = readLocalCombos(db)
  const agreed = agreedCombos(db)
  if (!agreed) return { known: false, all, upserts: [], deleted: [], total: 0 }
  const upserts = all.filter((combo) => agreed[combo.id] !== comboFingerprint(combo))
  const ids = new Set(all.map(({ id }) => id))
  const deleted = Object.keys(agreed).filter((id) => !ids.has(id))
  return { known: true, all, upserts, deleted, total: upserts.length + deleted.length }
}

export async function pushLocalCombos(
  till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>,
): Promise<{ ok: boolean }> {
  const { db, cloud } = till
  if (!cloud.token()) return { ok: false }
  const { known, all, upserts, deleted, total } = localComboChanges(db)
  // A till without combos that was never asked about any has nothing to say.
  if (total === 0 && (known || all.length === 0)) return { ok: true }
  // What is sent is agreed; a combo that is edited meanwhile differs from it and goes next time.
  const changes = [
    ...(known ? upserts : all).map((combo) => ({ id: combo.id, sent: comboFingerprint(combo) })),
    ...deleted.map((id) => ({ id, sent: null })),
  ]
  // Counts down by each accepted batch. With three changes, of which a batch of two is taken and
  // the last fails, 1 is left and the result isn't ok; the two stay agreed and aren't sent as
  // changes next time.
  let left = changes.length
  await deliverTogether(till, changes, async (some) => {
    // Splits a batch by whether it has a fingerprint. The body carries all active combos each
    // time, while these two lists name the ones that the batch is about.
    const idsOf = (isDeleted: boolean) =>
      some.flatMap(({ id, sent }) => ((sent === null) === isDeleted ? [id] : []))
    const answer = await deliver(till, {
      path: '/api/pos/combos',
      body: { mode: 'merge', combos: all, changed: idsOf(false), deleted: idsOf(true) },
    })
    if (!answer.ok) return answer
    // The agreement is read again inside the transaction, since earlier batches have added to it;
    // only the entries of this batch are touched.
    db.write((tx) => {
      const agreed = { ...agreedCombos(tx) }
      for (const { id, sent } of some) {
        if (sent === null) delete agreed[id]
        else agreed[id] = sent
      }
      writeSetting(tx, AGREED_MENUS, agreed)
      noteAccepted(tx, idsOf(false))
    })
    refreshCatalogSoon(till)
    left -= some.length
    return answer
  })
  return { ok: left === 0 }
}

type CombosSync = { ok: true } | { ok: false; reason: string }

export const combosSync = (till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>): Promise<CombosSync> =>
  asking(till, async (question) => {
    const { db, cloud } = till
    if (!cloud.token()) return { ok: false, reason: 'no_pos_token' }
    const answer = await fetchCombos(till)
    if (!answer.ok) return answer
    const { combos } = answer
    const { known, all, total } = localComboChanges(db)
    // Nothing agreed and nothing over there: the till's combos go up. If the back office does have
    // some, its list is adopted instead, and active local combos missing from it end.
    const isFirst = !known && combos.length === 0
    if (isFirst && all.length === 0) return { ok: true }
    if (isFirst || total > 0) {
      if (!(await pushLocalCombos(till)).ok) return { ok: false, reason: 'push_failed' }
      // The list in hand was fetched before the push and lacks what was just sent, so it is
      // dropped and fetched anew.
      return isFirst ? { ok: true } : combosSync(till)
    }
    const taken = writeAnswer(till, question, (tx) => adoptCombos(tx, combos), { whole: true })
    return taken === null ? { ok: false, reason: 'edited_since' } : { ok: true }
  })

/**
 * An answer without a proper list has to fail here: taken as empty, it would make adoptCombos end
 * every combo that has no change waiting. Status 500 gives "http_500", status 0 gives "net".
 */
async function fetchCombos({ cloud }: Pick<Till, 'cloud'>) {
  const answer = await cloud.request({ path: '/api/pos/combos', timeoutMs: 15_000, background: true })
  if (!answer.ok) return { ok: false, reason: answer.status ? `http_${answer.status}` : 'net' } as const
  if (!isAbout(answer.json, 'combos')) return { ok: false, reason: 'bad_payload' } as const
  return { ok: true, combos: recordsOf(answer.json.combos) ?? [] } as const
}

function adoptCombos(tx: Tx, combos: Fields[]) {
  const before = agreedCombos(tx) ?? {}
  const { upserts, deleted } = localComboChanges(tx)
  // Has to be worked out before the first write, because the rows written below differ from their
  // old fingerprints and would look like local edits.
  const pending = new Set([...upserts.map(({ id }) => id), ...deleted])
  const seen = new Set(pending)
  for (const combo of combos) {
    const id = textOf(combo.id)
    // Noted even if the write is refused, so that a combo the back office still has isn't ended
    // below.
    seen.add(id)
    // One that the table refuses keeps no other from coming.
    if (!pending.has(id)) tx.attempt(() => writeCombo(tx, combo))
  }
  for (const { id } of tx.prepare<{ id: string }>('SELECT id FROM combos WHERE active = 1').all()) {
    if (!seen.has(id)) tx.prepare('UPDATE combos SET active = 0 WHERE id = ?').run(id)
  }
  // What still waits differs from what was agreed before, so its change is sent.
  const agreed = Object.fromEntries(Object.entries(before).filter(([id]) => pending.has(id)))
  // Fingerprints come from the rows as stored, not from the answer: an unknown article has become
  // null by then, and a refused combo keeps its earlier row.
  for (const combo of readLocalCombos(tx)) {
    if (!pending.has(combo.id)) agreed[combo.id] = comboFingerprint(combo)
  }
  writeSetting(tx, AGREED_MENUS, agreed)
}

function writeCombo(tx: Tx, combo: Fields) {
  const id = textOf(combo.id)
  const known = tx.prepare<Fields>('SELECT * FROM combos WHERE id = ?').get(id)
  // A field that is absent keeps the till's value, while one sent as null clears it. The
  // description has no such protection and is emptied when absent.
  const sent = (field: string, value: string | null) => (field in combo ? value : textOrNull(known?.[field]))
  upsertRow(tx, 'combos', {
    id,
    name: textOf(combo.name),
    price: priceOr(combo.price, known?.price),
    vat_rate: numberOr(combo.vat_rate, 10),
    description: textOrNull(combo.description),
    name_translations: sent('name_translations', translationsOf(combo.name_translations)),
    sku: sent('sku', trimmedOrNull(combo.sku)?.slice(0, 64) ?? null),
    category_id: sent('category_id', textOrNull(combo.category_id)),
    active: 1,
  })
  // The items are replaced as a whole and get new ids each time, so nothing may hold on to the id
  // of a combo item.
  tx.prepare('DELETE FROM combo_items WHERE combo_id = ?').run(id)
  for (const item of recordsOf(combo.items) ?? []) {
    const { product_id, product_name, qty } = normComboItem(item)
    const price = numberOr(item.menu_price, null)
    insertRow(tx, 'combo_items', {
      id: randomUUID(),
      combo_id: id,
      // A part that the till doesn't sell by itself still goes to the kitchen by its name.
      product_id: knownId(tx, 'products', product_id),
      product_name,
      qty,
      section: trimmedOrNull(item.section),
      menu_price: price === null ? null : r2(price),
    })
  }
}

export const comboQueue: Queue = {
  name: 'combos',
  send: pushLocalCombos,
  // With `among`, only those ids are counted, and an empty list gives 0. Before the first
  // agreement it is 0 as well, although a push would then send all combos.
  waiting(db, among) {
    const { upserts, deleted } = localComboChanges(db)
    const ids = [...upserts.map(({ id }) => id), ...deleted]
    return (among ? ids.filter((id) => among.includes(id)) : ids).length
  },
}
