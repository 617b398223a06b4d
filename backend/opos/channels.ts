/*
 * Finds the OPOS devices and runs operations on them; which device serves a class is looked up in
 * the settings during the call.
 */
import { detectDevices, oposExec } from '@zoltpos/escpos/opos/devices'
import { systemPrograms } from '@zoltpos/escpos/program'
import type { Till } from '@zoltpos/till/till'

type Arguments = Parameters<typeof oposExec>[3]

export const oposChannels = ({ settings }: Till) => ({
  'opos:detect': () => detectDevices(systemPrograms),
  'opos:exec': (operation: string, args?: Arguments) =>
    oposExec(systemPrograms, (deviceClass) => settings.text(`opos.${deviceClass}.device`), operation, args),
})
