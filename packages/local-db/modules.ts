import type { Db } from './store'

/** Whether the shop has switched a module on: "takeaway", "phone_order". */
export const isModuleOn = (db: Db, module: string): boolean =>
  db.prepare('SELECT 1 FROM feature_flags WHERE key = ? AND enabled = 1').get(`module.${module}`) !==
  undefined
