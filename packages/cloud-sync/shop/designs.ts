/*
 * Keeps at most one design per place in step with the back office's list and reads it back for
 * display. A sync fetches the list, then for each place either drops the stored file or downloads,
 * decrypts and checks the listed design before it replaces the old one. The file stays encrypted
 * on the disk, so reading it back goes through decryption and the signature check again. Both ways
 * share one device key per till, and the file name carries the place and the id that the content
 * must match.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { trustedKeys } from '@zoltpos/integrity/trusted-keys'
import { DESIGN_SLOTS, type Design, type DesignSlot } from '@zoltpos/pos-core/designs/validate-design'
import { fieldsOf, recordsOf } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { type HttpAnswer, jsonOf, netFetch } from '../line/http'
import {
  type DeviceKey,
  decryptDesignFile,
  loadOrCreateDeviceKey,
  openDesignFile,
  writeWhole,
} from './design-file'

const LIMIT_MS = 20_000
/**
 * Ids go unescaped into a request path and a file name, so slashes and dots must not get through.
 * The length agrees with the pattern in storedFile; a longer id would be written but not found
 * again.
 */
const ID = /^[a-z\d-]{1,48}$/

type DesignTill = Pick<Till, 'db' | 'vault' | 'cloud' | 'events' | 'log'>

const deviceKeyOf = perTill<{ key: DeviceKey | null }>(() => ({ key: null }))

function deviceKey(till: DesignTill, dir: string): DeviceKey {
  const memory = deviceKeyOf(till)
  // Loaded once per till; a later call with another `dir` still gets the first key.
  memory.key ??= loadOrCreateDeviceKey(dir, till.vault)
  return memory.key
}

interface StoredFile {
  id: string
  path: string
}

function storedFile(dir: string, slot: DesignSlot): StoredFile | null {
  try {
    for (const name of readdirSync(dir)) {
      // `login--summer.zoltdesign` gives the place `login` and the id `summer`. The key file and a
      // `.tmp` left by an interrupted write don't match.
      const [, place, id] = /^([a-z]+)--([a-z\d-]{1,48})\.zoltdesign$/.exec(name) ?? []
      if (place === slot && id) return { id, path: join(dir, name) }
    }
  } catch {
    // The folder comes with the first design.
  }
  return null
}

function storedSigned(till: DesignTill, dir: string, file: StoredFile | null): string | null {
  try {
    return file && decryptDesignFile(readFileSync(file.path, 'utf8'), file.id, deviceKey(till, dir))
  } catch {
    // A file that can't be read or decrypted counts as not there, so the next sync fetches it
    // again.
    return null
  }
}

/** The design of a place; null when there is none that may be shown. */
export function storedDesign(till: DesignTill, dir: string, slot: unknown): Design | null {
  const place = DESIGN_SLOTS.find((known) => known === slot)
  const file = place ? storedFile(dir, place) : null
  const signed = storedSigned(till, dir, file)
  const read = signed === null ? null : openDesignFile(signed, trustedKeys(till.db))
  // Encryption binds the id alone, so a file renamed to another place would still decrypt;
  // comparing the signed slot stops it from being shown there.
  return read?.ok && read.design.slot === place && read.design.id === file?.id ? read.design : null
}

interface DesignsSync {
  /** The list could not be had; what is here stays. */
  offline: boolean
  changed: DesignSlot[]
  rejected: { slot: DesignSlot; reason: string }[]
}

/** Takes for each place the first design that the back office lists for it, and tells the windows. */
export async function syncDesigns(till: DesignTill, dir: string): Promise<DesignsSync> {
  const result: DesignsSync = { offline: false, changed: [], rejected: [] }
  const listed = await listDesigns(till)
  if (!listed) return { ...result, offline: true }
  mkdirSync(dir, { recursive: true })
  for (const slot of DESIGN_SLOTS) {
    const wanted = listed.find((each) => each.slot === slot)
    // A place that the list leaves out loses its file, so this must only run with a list that
    // really arrived.
    const outcome = wanted ? await takeDesign(till, dir, slot, wanted) : dropDesign(dir, slot)
    if (outcome === 'changed') result.changed.push(slot)
    else if (outcome) {
      result.rejected.push({ slot, reason: outcome.refused })
      till.log.warn(`[designs] ${slot} refusé : ${outcome.refused}`)
    }
  }
  // Sent once, after the last place is done, so whoever reads the designs then finds all the new
  // files.
  if (result.changed.length > 0) till.events.emit('designs:changed')
  return result
}

type Outcome = 'changed' | { refused: string } | null

function dropDesign(dir: string, slot: DesignSlot): Outcome {
  const file = storedFile(dir, slot)
  if (!file) return null
  rmSync(file.path, { force: true })
  return 'changed'
}

interface Listed {
  id: string
  slot: unknown
  /** Of the signed envelope. */
  sha256: string
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

async function takeDesign(till: DesignTill, dir: string, slot: DesignSlot, listed: Listed): Promise<Outcome> {
  const { id } = listed
  const device = deviceKey(till, dir)
  const before = storedFile(dir, slot)
  const held = before?.id === id ? storedSigned(till, dir, before) : null
  // The digest is taken of the decrypted envelope, not of the file, whose bytes depend on the key
  // pair made for that one encryption.
  if (held !== null && sha256(held) === listed.sha256) return null

  const text = ID.test(id) ? await download(till, id, device.publicKey) : null
  // A failed download is neither a change nor a refusal: the old file stays and the next sync
  // tries again.
  if (text === null) return null
  const signed = decryptDesignFile(text, id, device)
  if (signed === null) return { refused: 'déchiffrement impossible' }
  if (sha256(signed) !== listed.sha256) return { refused: 'empreinte différente de la liste' }
  // Every check comes before the write, so a refused design leaves the one on the disk untouched.
  const opened = openDesignFile(signed, trustedKeys(till.db))
  if (!opened.ok) return { refused: opened.reason }
  if (opened.design.slot !== slot || opened.design.id !== id)
    return { refused: 'emplacement ou identifiant différent' }

  const path = join(dir, `${slot}--${id}.zoltdesign`)
  writeWhole(path, text)
  // The old file goes only after the new one is whole, so a failed write doesn't leave the place
  // empty. Under the same path the rename has already replaced it.
  if (before && before.path !== path) rmSync(before.path, { force: true })
  return 'changed'
}

/** Not through the till's usual requests: a pause that the back office asked for would last until the next look. */
async function ask({ cloud }: DesignTill, path: string, headers: Record<string, string>) {
  const token = cloud.token()
  if (!token) return null
  const signal = AbortSignal.timeout(LIMIT_MS)
  const answer: HttpAnswer | null = await netFetch(cloud.base() + path, {
    headers: { 'X-POS-Token': token, ...headers },
    localAddress: cloud.localAddress(),
    signal,
  }).catch(() => null)
  // No token, a broken line, a timeout and an error status all end as null; callers can't tell
  // them apart.
  return answer?.ok ? answer : null
}

async function listDesigns(till: DesignTill): Promise<Listed[] | null> {
  const answer = await ask(till, '/api/designs', { Accept: 'application/json' })
  const designs = answer && recordsOf(fieldsOf(jsonOf(answer)).designs)
  // Null means that no list was had and must stay distinct from an empty one, which makes
  // syncDesigns delete every stored design. Entries without a text id or digest are skipped one by
  // one.
  return (
    designs?.flatMap(({ id, slot, sha256 }) =>
      typeof id === 'string' && typeof sha256 === 'string' ? [{ id, slot, sha256 }] : [],
    ) ?? null
  )
}

async function download(till: DesignTill, id: string, publicKey: Buffer): Promise<string | null> {
  const answer = await ask(till, `/api/designs/${id}`, {
    Accept: 'application/vnd.zoltpos.design+json',
    'X-Zolt-Design-Key': publicKey.toString('base64'),
  })
  return answer?.bytes.toString('utf8') ?? null
}
