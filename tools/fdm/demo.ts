import type { BackOffice } from '../back-office/back-office'
import { startFdm } from './module'

const RATES: Record<number, number> = { 10: 12, 22: 21 }
const belgianRate = (rate: unknown) => RATES[Number(rate)] ?? rate

/** A national number that passes every check, and belongs to nobody. */
function nationalNumber(person: number): string {
  const first = 850_101_000 + person
  return `${first}${String(97 - (first % 97)).padStart(2, '0')}`
}

/** Moves the demo shop to Belgium: its rates, its staff's numbers, and a fiscal data module beside the till. */
export async function startBelgium(dataDir: string, office: BackOffice) {
  office.change(({ products, combos, employees, settings }) => {
    for (const item of [...products, ...combos]) {
      item.vat_rate = belgianRate(item.vat_rate)
      item.vat_rate_takeaway = belgianRate(item.vat_rate_takeaway)
    }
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
