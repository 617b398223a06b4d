/** What macOS has to allow before somebody from outside sees the screen, or steers it. */
export type Permission = 'screen' | 'accessibility'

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
