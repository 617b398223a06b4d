import { detectDevices, oposExec } from '@zoltpos/escpos/opos/devices'
import { type Programs, systemPrograms } from '@zoltpos/escpos/program'
import type { Till } from '@zoltpos/till/till'

type Arguments = Parameters<typeof oposExec>[3]

export const oposChannels = ({ settings }: Till, programs: Programs = systemPrograms) => ({
  'opos:detect': () => detectDevices(programs),
  'opos:exec': (operation: string, args?: Arguments) =>
    oposExec(programs, (deviceClass) => settings.text(`opos.${deviceClass}.device`), operation, args),
})
