import type { Till } from '@zoltpos/till/till'

export interface Category {
  id: string
  name: string
  color: string
  icon: string | null
  sort_order: number
  printer_target: 'kitchen' | 'bar' | 'receipt' | 'none' | null
  active: number
  parent_id: string | null
}

export type NewCategory = Pick<Category, 'name'> &
  Partial<Pick<Category, 'color' | 'icon' | 'printer_target'>>
export type CategoryPatch = Partial<Omit<Category, 'id' | 'parent_id'>>

export async function listCategories(_till: Till): Promise<Category[]> {
  throw new Error('not built: listCategories')
}

export function createCategory(_till: Till, _category: NewCategory): { id: string } {
  throw new Error('not built: createCategory')
}

export function updateCategory(_till: Till, _id: string, _patch: CategoryPatch): { ok: true } {
  throw new Error('not built: updateCategory')
}

export function deleteCategory(_till: Till, _id: string): { ok: true } {
  throw new Error('not built: deleteCategory')
}
