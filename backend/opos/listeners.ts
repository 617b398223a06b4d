/*
 * Starts a listener for each kind of OPOS device that is both named and enabled in the settings,
 * and passes its events on as `opos:event`. The settings are read once, at the start.
 */
import { LISTENED, startListener } from '@zoltpos/escpos/opos/listeners'
import { systemPrograms } from '@zoltpos/escpos/program'
import type { Stop } from '@zoltpos/runtime/clock'
import type { Till } from '@zoltpos/till/till'

/** Hands the interface what the shop's scanners, card readers and locks report, until the till stops. */
export function startListeners({ settings, events }: Pick<Till, 'settings' | 'events'>): Stop {
  // Other platforms start nothing, yet the caller still gets a function to call.
  if (systemPrograms.platform !== 'win32') return () => {}
  const listeners = Object.keys(LISTENED)
    .map((name) => ({ name, device: settings.text(`opos.${name}.device`) }))
    .filter(({ name, device }) => device && settings.flag(`opos.${name}.enabled`))
    .map(({ name, device }) =>
      startListener(systemPrograms, name, device, (event) => events.emit('opos:event', event)),
    )
  return () => {
    for (const stop of listeners) stop()
  }
}
