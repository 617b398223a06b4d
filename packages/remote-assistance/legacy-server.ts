type Run = (program: string, args: string[], options?: { limitMs?: number }) => Promise<string | null>

// Earlier versions installed a program of its own on Windows, with a copy of the till's token in the registry.
const PROGRAMS = ['ZoltRdpServer.exe', 'ZoltRdpService.exe', 'ZoltRdpTray.exe']
const KEY = 'HKCU\\Software\\ZoltRDP'
const TOKENS = ['PosToken', 'PosTokenProtected']
const PATIENCE = { limitMs: 10_000 }

async function isServerRunning(run: Run): Promise<boolean> {
  const tasks = (await run('tasklist', ['/FO', 'CSV', '/NH'], PATIENCE))?.toLowerCase() ?? ''
  return PROGRAMS.some((program) => tasks.includes(`"${program.toLowerCase()}"`))
}

export const killServer = (run: Run) =>
  run('taskkill', ['/F', ...PROGRAMS.flatMap((program) => ['/IM', program])], PATIENCE)

export async function clearRdpPosToken(run: Run) {
  for (const value of TOKENS) await run('reg', ['delete', KEY, '/v', value, '/f'], PATIENCE)
}

/** Without it a technician could still come in by the old way, past the question on the screen. */
export async function retireLegacyRdpServer(run: Run, platform: NodeJS.Platform) {
  if (platform !== 'win32') return
  if (await isServerRunning(run)) await killServer(run)
  await clearRdpPosToken(run)
}
