import { normalizePath } from '../../lib/paths'
import { getDesktopHomeDirectory } from '../../runtime/desktop-bridge'
import { serverFolders } from '../../runtime/files/server-folders'
import { readHostText } from '../../runtime/host-globals'
import { opencodeClient } from '../../runtime/opencode/client'
import { isVSCodeWebView } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { updateSettings } from '../../runtime/settings/settings-record'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { getLocalStorage } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'

const storageKey = 'homeDirectory'

let rememberedHome: string | null = null

export function getRememberedHomeDirectory(): string | null {
  return rememberedHome
}

/** For as long as the window works with this server. */
export function rememberHomeDirectory(home: string): void {
  rememberedHome = home
}

// The next server may not answer yet, and would be told this one's home as its own.
registerRuntimeReset('first', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey === previousRuntimeKey) return
  rememberedHome = null
  getLocalStorage().removeItem(storageKey)
})

/** The user's home folder on the server, as well as it can be told. Never rejects; "/" when nothing is known. */
export async function resolveHomeDirectory(): Promise<string> {
  const runtime = captureRuntime()
  const sources: [failure: string, ask: () => Promise<string | null>][] = [
    ['Failed to obtain filesystem home directory:', () => serverFolders.getHome()],
    ['Failed to get home directory from system info:', async () => (await opencodeClient.getSystemInfo()).homeDirectory],
    ['Failed to obtain desktop-integrated home directory:', async () => (isServerOnThisDevice() ? getDesktopHomeDirectory() : null)],
  ]
  for (const [failure, ask] of sources) {
    try {
      const home = acceptHome(await ask())
      // Another server's home is nothing to remember for this one.
      if (home && runtime.isCurrent()) keepHome(home)
      if (home) return home
    } catch (error) {
      console.warn(failure, error)
    }
  }
  const fallback = fallbackHomeDirectory()
  const home = acceptHome(fallback)
  if (home && runtime.isCurrent()) keepHome(home)
  return home ?? fallback
}

function acceptHome(path: string | null): string | null {
  const home = normalizePath(path)
  return home && home !== '/' ? home : null
}

function keepHome(home: string): void {
  rememberedHome = home
  getLocalStorage().setItem(storageKey, home)
  updateSettings({ homeDirectory: home }).catch(() => {})
}

/** The home folder without asking the server. */
export function fallbackHomeDirectory(): string {
  if (typeof window !== 'undefined') {
    if (rememberedHome) return rememberedHome
    const injected = isServerOnThisDevice() ? readHostText('__MORVALEN_HOME__') : ''
    if (injected) getLocalStorage().setItem(storageKey, injected)
    // The editor's page shares its storage with pages of other folders.
    const known = injected || (isVSCodeWebView() ? '' : normalizePath(getLocalStorage().getItem(storageKey)))
    if (known) {
      rememberedHome = known
      return known
    }
  }
  return getProcessHomeDirectory() ?? '/'
}

/** Only where the page has a process environment. */
function getProcessHomeDirectory(): string | null {
  const { process } = globalThis as { process?: { env?: Record<string, string | undefined>; cwd?(): string } }
  const { HOME, USERPROFILE, HOMEDRIVE, HOMEPATH } = process?.env ?? {}
  const candidates = [HOME || USERPROFILE || (HOMEDRIVE && HOMEPATH && HOMEDRIVE + HOMEPATH), process?.cwd?.()]
  return candidates.map(normalizePath).find(Boolean) ?? null
}
