import { type NamedLine, translatedLineName } from '@zoltpos/pos-core/translations'
import { useTranslation } from 'react-i18next'
import { uiLocale } from '../../format/locale'
import { catalogueIndex } from '../catalogue/catalogue'
import { usePosField, usePosScreenStore } from '../screen'

/** As the tiles call it. The order keeps the shop's own name, for every other language and for the kitchen. */
export function lineName({ product_id, combo_id, product_name }: NamedLine): string {
  const { products, combos } = usePosScreenStore.getState()
  const sold = product_id
    ? catalogueIndex(products).byId.get(product_id)
    : combo_id && combos.find(({ id }) => id === combo_id)
  return sold ? translatedLineName(product_name, sold, uiLocale()) : product_name
}

/** Of a line that was taken off only its name is known, with its size or weight behind it. */
export function removedLineName(name: string): string {
  const { products, combos } = usePosScreenStore.getState()
  const { byName } = catalogueIndex(products)
  const [own = name] = name.split(/ [·(]/)
  const sold = byName.get(name) ?? byName.get(own) ?? combos.find((combo) => combo.name === name)
  return sold ? translatedLineName(name, sold, uiLocale()) : name
}

/** `lineName` for a component, which follows the language and the catalogue. */
export function useLineName() {
  useTranslation()
  usePosField('products')
  usePosField('combos')
  return lineName
}
