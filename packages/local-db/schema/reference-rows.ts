/*
 * Fills the tables that the rest of the schema looks things up in: country rules, devices, the
 * default tenant, roles with their permissions, and templates for kinds of business. Each function
 * writes through the caller's `tx`. All of them use INSERT OR IGNORE, so a row that clashes with a
 * key already there is skipped: what a shop has changed stays, and an edit to the lists here
 * doesn't reach rows that exist. `tenantAndRoles` reads the tax profile that `countriesAndDevices`
 * writes, so it has to run after it.
 */
import type { Tx } from '../store'

/**
 * Stored per country as JSON text. A flag that concerns one country is absent from the other, not
 * false: IT has no `requiresFDM`, BE no `requiresRT`.
 */
const countryRules = {
  IT: {
    defaultVat: 10,
    vatRates: [4, 5, 10, 22],
    docType: 'commercial_doc',
    prebillLabel: 'PRECONTO',
    prebillFiscal: false,
    receiptLabel: 'DOCUMENTO COMMERCIALE',
    requiresRT: true,
    currency: 'EUR',
  },
  BE: {
    defaultVat: 12,
    vatRates: [0, 6, 12, 21],
    docType: 'fdm_ticket',
    prebillLabel: 'NOTE',
    prebillFiscal: false,
    receiptLabel: 'TICKET',
    requiresFDM: true,
    currency: 'EUR',
    horecaThresholdEur: 25000,
  },
}

/**
 * In the order of the placeholders below: id, country, model, serial. Kind and vendor are fixed in
 * the statement.
 */
const simulatedDevices = [
  ['dev-mock-it', 'IT', 'mock-rt', 'MOCK-IT-0001'],
  ['dev-mock-be', 'BE', 'mock-fdm', 'MOCK-BE-0001'],
]

export function countriesAndDevices(tx: Tx) {
  // A new profile starts as IT; one that is there keeps its country. Without a `restaurant_vat`
  // setting the subquery gives NULL.
  tx.prepare(
    `INSERT OR IGNORE INTO merchant_tax_profile (id, country, vat_number, currency, fiscal_required)
     VALUES ('default', 'IT', (SELECT value FROM settings WHERE key = 'restaurant_vat'), 'EUR', 1)`,
  ).run()
  for (const [country, rules] of Object.entries(countryRules))
    tx.prepare('INSERT OR IGNORE INTO country_rules (country, rules) VALUES (?, ?)').run(
      country,
      JSON.stringify(rules),
    )
  for (const device of simulatedDevices)
    tx.prepare(
      `INSERT OR IGNORE INTO fiscal_devices (id, country, kind, vendor, model, serial, config, enabled)
       VALUES (?, ?, 'mock', 'mock', ?, ?, '{}', 1)`,
    ).run(...device)
}

const roles = [
  ['SuperAdmin', 'platform'],
  ['TenantOwner', 'tenant'],
  ['Manager', 'tenant'],
  ['Cashier', 'tenant'],
  ['Operator', 'tenant'],
]

const permissions = {
  'pos.use': 'Use POS screens',
  'pos.discount': 'Apply discount',
  'pos.void': 'Void an order',
  'orders.read': 'Read orders',
  'orders.write': 'Create/modify orders',
  'tables.use': 'Use floor map',
  'kitchen.use': 'Use KDS',
  'reports.shift': 'Read shift reports',
  'reports.all': 'Read all reports',
  'inventory.write': 'Edit inventory',
  'staff.read': 'List staff',
  'staff.write': 'Add/edit staff',
  'fiscal.config': 'Change fiscal profile (SuperAdmin only)',
  'modules.toggle': 'Enable/disable modules (SuperAdmin only)',
  'tenant.config': 'Change tenant config (SuperAdmin only)',
}

/**
 * SuperAdmin takes the keys of `permissions`, so a new permission reaches it by itself; the other
 * roles get one only when it is listed here. The compiler doesn't compare these strings with
 * `permissions` or `roles`, so a renamed key has to be changed here as well.
 */
const granted: Record<string, string[]> = {
  SuperAdmin: Object.keys(permissions),
  TenantOwner: ['pos.use', 'orders.read', 'reports.all', 'staff.read', 'staff.write', 'inventory.write'],
  Manager: [
    'pos.use',
    'pos.discount',
    'orders.read',
    'orders.write',
    'tables.use',
    'kitchen.use',
    'reports.all',
    'inventory.write',
  ],
  Cashier: ['pos.use', 'orders.read', 'orders.write', 'tables.use', 'kitchen.use', 'reports.shift'],
  Operator: ['pos.use', 'orders.read', 'tables.use', 'kitchen.use'],
}

export function tenantAndRoles(tx: Tx) {
  // The inner SELECT gives one row even when both lookups find nothing. Every country but BE, NULL
  // included, becomes IT. The restaurant's name fills `owner_email` as well as `business_name`;
  // should a column refuse NULL, OR IGNORE drops the row without an error.
  tx.prepare(
    `INSERT OR IGNORE INTO tenants (id, owner_email, business_name, country, vertical)
     SELECT 'default', name, name, CASE country WHEN 'BE' THEN 'BE' ELSE 'IT' END, 'restaurant'
     FROM (SELECT
       (SELECT value FROM settings WHERE key = 'restaurant_name') AS name,
       (SELECT country FROM merchant_tax_profile WHERE id = 'default') AS country)`,
  ).run()
  tx.prepare(
    `INSERT OR IGNORE INTO tenant_profiles (tenant_id, vat_number, currency, locale)
     VALUES ('default', (SELECT value FROM settings WHERE key = 'restaurant_vat'), 'EUR', 'it')`,
  ).run()
  tx.prepare(
    `INSERT OR IGNORE INTO pos_instances (id, tenant_id, device_id)
     VALUES ('default-pos-1', 'default', 'local-install')`,
  ).run()
  // Copies the flags as they stand at this moment; a flag that changes later isn't carried over by
  // this statement.
  tx.prepare(
    `INSERT OR IGNORE INTO tenant_modules (tenant_id, module_key, enabled)
     SELECT 'default', key, enabled FROM feature_flags`,
  ).run()
  for (const role of roles) tx.prepare('INSERT OR IGNORE INTO roles (role, scope) VALUES (?, ?)').run(...role)
  for (const permission of Object.entries(permissions))
    tx.prepare('INSERT OR IGNORE INTO permissions (permission, description) VALUES (?, ?)').run(...permission)
  // After the roles and permissions that the pairs name: OR IGNORE passes over duplicates, but not
  // over a foreign key violation.
  for (const [role, list] of Object.entries(granted))
    for (const permission of list)
      tx.prepare('INSERT OR IGNORE INTO role_permissions (role, permission) VALUES (?, ?)').run(
        role,
        permission,
      )
}

/**
 * Module names stand here without their "module." prefix, which is added on writing. An empty
 * `seed` is still stored, as `{}`.
 */
const templates = [
  {
    vertical: 'restaurant',
    label: 'Ristorante completo',
    modules: ['tables', 'kitchen', 'takeaway', 'pricelists', 'customer_db', 'staff_shifts'],
    seed: {
      rooms: [
        { name: 'Sala principale', tables: 8 },
        { name: 'Terrazza', tables: 4 },
      ],
    },
  },
  {
    vertical: 'pizzeria',
    label: 'Pizzeria',
    modules: ['tables', 'kitchen', 'takeaway', 'online_pickup', 'delivery_integrations', 'pricelists'],
    seed: { rooms: [{ name: 'Sala', tables: 6 }] },
  },
  {
    vertical: 'bar',
    label: 'Bar / Caffetteria',
    modules: ['kitchen', 'pricelists', 'barcode_scanner'],
    seed: {},
  },
  {
    vertical: 'minimarket',
    label: 'Minimarket',
    modules: ['barcode_scanner', 'weighing', 'customer_db', 'loyalty', 'variants'],
    seed: {},
  },
  {
    vertical: 'medical',
    label: 'Studio medico / Estetista',
    modules: ['appointments', 'customer_db', 'loyalty', 'staff_shifts', 'invoicing'],
    seed: {},
  },
]

/**
 * The bar, for example, becomes the row `bar_v1` with the modules
 * `["module.kitchen","module.pricelists","module.barcode_scanner"]` and the seed `{}`. The id
 * carries a fixed `_v1`, so a changed template under the same vertical doesn't replace the one a
 * database already has.
 */
export function businessTemplates(tx: Tx) {
  for (const { vertical, label, modules, seed } of templates)
    tx.prepare(
      `INSERT OR IGNORE INTO vertical_templates (id, vertical, label, modules, default_settings, seed)
       VALUES (?, ?, ?, ?, '{}', ?)`,
    ).run(
      `${vertical}_v1`,
      vertical,
      label,
      JSON.stringify(modules.map((key) => `module.${key}`)),
      JSON.stringify(seed),
    )
}
