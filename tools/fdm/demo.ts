import type { BackOffice } from '../back-office/back-office'
import { startFdm } from './module'

const SOFT_DRINKS = ['caffetteria', 'bibite']
const ALCOHOL = ['birre', 'vini', 'aperitivi']

/** What is eaten in the shop has 12 %, what is drunk there 21 %; to take away only alcohol has more than 6 %. */
function belgianRates(category: unknown) {
  const isIn = (categories: string[]) => categories.includes(String(category))
  const hasAlcohol = isIn(ALCOHOL)
  return { vat_rate: hasAlcohol || isIn(SOFT_DRINKS) ? 21 : 12, vat_rate_takeaway: hasAlcohol ? 21 : 6 }
}

/** A national number that passes every check, and belongs to nobody. */
function nationalNumber(person: number): string {
  const first = 850_101_000 + person
  return `${first}${String(97 - (first % 97)).padStart(2, '0')}`
}

/** Moves the demo shop to Belgium: its rates, its staff's numbers, and a fiscal data module beside the till. */
export async function startBelgium(dataDir: string, office: BackOffice) {
  office.change(({ products, combos, employees, settings }) => {
    for (const item of [...products, ...combos]) Object.assign(item, belgianRates(item.category_id))
    employees.forEach((person, index) => {
      person.insz = nationalNumber(index + 1)
    })
    Object.assign(settings, {
      restaurant_street: 'Rue des Bouchers',
      restaurant_street_number: '12',
      restaurant_zip: '1000',
      restaurant_city: 'Bruxelles',
      restaurant_country: 'BE',
    })
  })
  const fdm = await startFdm({
    file: `${dataDir}/fdm.jsonl`,
    onSigned: ({ operation, input, answer }) =>
      console.log(`[fdm] ${answer.footer} ${operation} ${input.transaction?.transactionTotal ?? ''}`),
  })
  return {
    async connect(invoke: (channel: string, args: unknown[]) => Promise<unknown>) {
      await invoke('fiscal:profile:update', [{ country: 'BE', timezone: 'Europe/Brussels' }])
      // The module makes itself new certificates at each start.
      await invoke('fdm:certs:import', [fdm.files])
      const be = {
        url: fdm.url,
        vatNo: 'BE0123456749',
        estNo: '2123456791',
        employeeId: '00000000097',
        legalName: 'Mezzaluna SRL',
        sceEnabled: true,
      }
      await invoke('fdm:config:set', [{ be }])
      // POS id and terminal id, and whether the till reports for the others.
      await invoke('fdm:profile:claim', [])
      console.log(
        `The fiscal data module signs at ${fdm.url}; what it signed stands in ${dataDir}/fdm.jsonl\n`,
      )
    },
    close: fdm.close,
  }
}
