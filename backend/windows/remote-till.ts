import type { Log } from '@zoltpos/runtime/log'
import type { Host } from '../shell/host'

export const findDeepLink = (args: string[]) => args.find((arg) => arg.startsWith('zoltpos://'))

/** A technician's link opens another till's page, after somebody at this till has agreed. */
export async function openRemoteCaisse(host: Host, log: Log, link: string) {
  if (!URL.canParse(link)) return
  const { protocol, searchParams } = new URL(link)
  const address = searchParams.get('host')
  if (protocol !== 'zoltpos:' || !address) return
  const url = /^https?:\/\//i.test(address) ? address : `http://${address}`
  if (!URL.canParse(url)) return log.warn('[remote] URL invalide:', address)
  const target = new URL(url)

  // The index in `buttons`. Cancel is both the preset and the answer to a closed dialog, so
  // opening takes a deliberate choice.
  const OPEN = 1
  const choice = await host.ask({
    title: 'Ouvrir une caisse distante',
    message: `Ouvrir une connexion vers :\n${target.host}`,
    detail: `Origine : ${target.origin}\nN'ouvre que si tu reconnais cet hôte (lien technicien légitime).`,
    buttons: ['Annuler', 'Ouvrir'],
    preset: 0,
    cancel: 0,
  })
  if (choice !== OPEN) return
  await host
    .openWindow({
      url,
      title: `ZoltPOS · ${searchParams.get('name') || 'Caisse distante'}`,
      bounds: { x: 0, y: 0, width: 1280, height: 800 },
      // Scheme, host and port must all match, so the same host on another port is refused.
      allows: (wanted) => URL.canParse(wanted) && new URL(wanted).origin === target.origin,
    })
    .catch((error) => log.error('[remote] load failed', error))
}
