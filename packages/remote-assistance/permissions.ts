/*
 * On macOS lists 'screen' for any status but 'granted' and 'accessibility' unless trusted,
 * elsewhere nothing; also builds the address of the settings pane for either.
 */
import type { Permission } from '@zoltpos/pos-core/remote-assistance'
export const permissionIssues = (
  platform: NodeJS.Platform,
  { screen, trusted }: { screen: string; trusted: boolean },
): Permission[] =>
  platform === 'darwin'
    ? [...(screen === 'granted' ? [] : ['screen' as const]), ...(trusted ? [] : ['accessibility' as const])]
    : []

export const systemSettingsUrl = (kind: Permission) =>
  `x-apple.systempreferences:com.apple.preference.security?${
    kind === 'screen' ? 'Privacy_ScreenCapture' : 'Privacy_Accessibility'
  }`
