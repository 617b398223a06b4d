import { api } from '../../shell/api'

/** Whenever cash changes hands. A printer that doesn't answer keeps nobody waiting. */
export async function openDrawer() {
  const ignore = (error: unknown) => console.error('[pos] drawer:', error)
  await api.invoke('printer:open-drawer', { context: 'sale' }).catch(ignore)
  await api.invoke('opos:exec', 'drawer:open', {}).catch(ignore)
}
