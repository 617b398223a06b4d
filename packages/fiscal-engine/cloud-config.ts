/*
 * Copies the known fields of a config sent from the back office into the till's local settings,
 * under keys of the form family.name. The fixed name lists decide what is taken, so an unknown
 * field is ignored. The sent POS id is compared with the stored one before the first write, and
 * secrets are encrypted on their way into the same settings.
 */
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import type { Vault } from '@zoltpos/local-db/vault'
import { type Fields, fieldsOf } from '@zoltpos/pos-core/fields'

const PLAIN = {
  fdm: [
    'url',
    'auth',
    'username',
    'language',
    'deviceId',
    'vatNo',
    'vatIssue',
    'vatEntered',
    'estNo',
    'posId',
    'terminalId',
    'employeeId',
    'store_server_ip',
    'drawer_id',
    'drawer_name',
    'profile_id',
    'profile_label',
    'profile_kind',
  ],
  rt: ['enabled', 'mode', 'protocol', 'host', 'port', 'device_name'],
  payterm: ['enabled', 'protocol', 'host', 'port', 'caisse', 'currency', 'ipc_id'],
  viva: ['enabled', 'host', 'port'],
}

const SECRET = { fdm: ['password', 'shared_secret', 'token'], rt: ['token'] }

/** What the back office set for this register's fiscal devices and card terminals; what it leaves out stays. */
export function applyCloudFiscalConfig(tx: Tx, vault: Pick<Vault, 'encryptSecret'>, config: Fields) {
  const fdm = withoutForeignPosId(tx, fieldsOf(config.fdm))
  const records: Fields = { ...config, fdm }
  const write = (key: string, value: unknown) => {
    // Null and missing fields stop here, but an empty string goes on and replaces the stored
    // value.
    if (value === null || value === undefined) return
    tx.attempt(() => writeSetting(tx, key, typeof value === 'boolean' ? value : String(value)))
  }
  for (const [family, names] of Object.entries(PLAIN)) {
    const fields = fieldsOf(records[family])
    for (const name of names) write(`${family}.${name}`, fields[name])
  }
  for (const [family, names] of Object.entries(SECRET)) {
    const fields = fieldsOf(records[family])
    for (const name of names) {
      const secret = fields[name]
      // Unlike a plain field, a secret sent as an empty string is skipped, so the stored one
      // stays.
      if (typeof secret === 'string' && secret) write(`${family}.${name}`, vault.encryptSecret(secret))
    }
  }
  write('fdm.legal_name', fdm.legalName ?? fdm.legal_name)
  // Switched off from afar, a till would go on selling unsigned.
  if ([true, 1, '1'].includes(fdm.sce_enabled as string)) write('fdm.sce_enabled', true)
}

const asPosId = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toUpperCase()

/** A till that has signed real events keeps the POS id that they carry. */
function withoutForeignPosId(tx: Tx, fdm: Fields): Fields {
  const own = asPosId(readSetting(tx, 'fdm.posId'))
  // The sent id is dropped if the till is locked, has an id of its own and the two differ. Case
  // and outer blanks don't count: a stored "AB1" matches " ab1 ".
  if (readSetting(tx, 'fdm.sce_locked') !== '1' || !own || own === asPosId(fdm.posId)) return fdm
  const { posId: _, ...others } = fdm
  return others
}
