/*
 * Turns the set of enabled module flags into named switches, either as a one-time reading or as a
 * hook that follows the config store.
 */
import { useConfigStore } from '../state/config'

const switchesOf = (flags: ReadonlySet<string>) => {
  const on = (module: string) => flags.has(`module.${module}`)
  return {
    flags,
    barcodeOn: on('barcode_scanner'),
    combosOn: on('combos'),
    customersOn: on('customer_db'),
    giftCardsOn: on('gift_cards'),
    kitchenOn: on('kitchen'),
    loyaltyOn: on('loyalty'),
    pricelistsOn: on('pricelists'),
    retailOn: on('retail_ui'),
    suiteUiOn: on('kitchen') && on('suite_service'),
    /** The floor plan is where a sale ends. */
    tablesHome: on('tables') && !on('retail_ui'),
    tablesOn: on('tables'),
    variantsOn: on('variants'),
    weighingOn: on('weighing'),
  }
}

export type RegisterFlags = ReturnType<typeof switchesOf>

/** The modules as the register knows them. */
export const registerFlags = () => switchesOf(useConfigStore.getState().flags)

/**
 * Selects only the flags, so other changes in the store don't render the component again.
 */
export const useRegisterFlags = () => switchesOf(useConfigStore((state) => state.flags))
