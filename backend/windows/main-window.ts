import type { Host, HostWindow } from '../shell/host'
import { isAppUrl } from './addresses'

interface Look {
  fullScreen: boolean
  /** An address outside the till that the page asked for. */
  refused?(url: string): void
  /** Also when it is opened again. */
  opened?(): void
  closed?(): void
}

export interface MainWindow {
  open(look: Look): Promise<void>
  /** In front again; opened again where the till outlives its window. */
  activate(): Promise<void>
}

export function createMainWindow(host: Host, url: string): MainWindow {
  let window: HostWindow | null = null
  let look: Look | null = null

  const open = async (wanted: Look) => {
    look = wanted
    window = await host.openWindow({
      url,
      title: 'ZoltPos',
      profile: 'main',
      fullScreen: wanted.fullScreen,
      allows: (address) => isAppUrl(address, url),
      refused: wanted.refused,
    })
    window.onClosed(() => wanted.closed?.())
    wanted.opened?.()
  }
  return {
    open,
    async activate() {
      if (window?.isOpen()) await window.focus()
      else if (look && window) await open(look)
    },
  }
}
