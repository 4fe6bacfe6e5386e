/*
 * Carries out what can be done about updates: check, show, download and restart. Progress, results
 * and failures go into `useUpdateStore`, while toasts answer a user who asked. `showUpdate` builds
 * on `checkForUpdates` and reads its outcome from the store, not from its return value.
 */
import { version as ownVersion } from '../../../package.json'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import type { ClientSurface } from '../../runtime/app-descriptor'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { downloadAndInstallDesktopUpdate } from '../../runtime/desktop-updates'
import { readHostGlobal } from '../../runtime/host-globals'
import { isDesktopShell, isPhoneShell, isVSCodeWebView } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { fetchUpdateCheck } from './update-check'
import { useUpdateStore } from './update-store'

const set = useUpdateStore.setState

/**
 * The order decides where several tests hold; whatever is none of the three shells counts as
 * "web".
 */
function clientKind(): ClientSurface {
  return isDesktopShell() ? 'desktop' : isVSCodeWebView() ? 'vscode' : isPhoneShell() ? 'mobile' : 'web'
}

/** Of the application around the page; a browser has none. That of a phone brings the page along. */
export function readShellVersion(): string | undefined {
  if (isPhoneShell()) return ownVersion
  const shell = readHostGlobal('__MORVALEN_DESKTOP_SHELL__')
  return isRecord(shell) && typeof shell.appVersion === 'string' ? shell.appVersion : undefined
}

/** Answers the seconds after which the server wants to be asked again. A failure keeps what was known, and is noted in the store. */
export async function checkForUpdates(): Promise<number | undefined> {
  // Remembers the server asked. If the window moves to another one meanwhile, the late answer must
  // not be entered there; the store's reset has ended `checking` by then.
  const runtime = captureRuntime()
  const runtimeType = clientKind()
  set({ checking: true, runtimeType })
  try {
    const info = await fetchUpdateCheck(runtimeType, readShellVersion())
    if (runtime.isCurrent()) set({ checking: false, info, available: info.available, error: null })
    return info.nextSuggestedCheckInSec
  } catch (error) {
    console.warn('Failed to check for updates:', error)
    if (runtime.isCurrent()) set({ checking: false, error })
    return undefined
  }
}

/**
 * Keeps a second click from starting another check and showing its toast twice.
 */
let isAsking = false

/** The user asks: shows the update, or says why there is none. */
export async function showUpdate(): Promise<void> {
  if (isAsking) return
  isAsking = true
  // A known update is shown without asking again. A failed check does not throw but leaves `error`
  // in the store, so the flag is released below.
  if (!useUpdateStore.getState().available) await checkForUpdates()
  isAsking = false
  const { available, error, info } = useUpdateStore.getState()
  if (available) set({ isDialogOpen: true, error: null })
  else if (error) toast.failure(translateNow('sessions.sidebar.updateCheck.errorTitle'), error)
  else if (info?.version) toast.success(translateNow('sessions.sidebar.updateCheck.latestVersion'))
  else if (info) toast.info(translateNow('sessions.sidebar.updateCheck.noFeed'))
}

/** OpenCode tells of it again for each folder. */
export function tellOfNewerOpenCode({ version }: { version: string }): void {
  // Without this, three open folders would mean three equal toasts.
  if (useUpdateStore.getState().newerOpenCode === version) return
  set({ newerOpenCode: version })
  toast.info(translateNow('updateDialog.openCode.available', { version }), { description: translateNow('updateDialog.openCode.how') })
}

export async function downloadUpdate(): Promise<void> {
  if (useUpdateStore.getState().downloading) return
  set({ downloading: true, progress: null, error: null })
  try {
    // The result decides whether the update counts as downloaded; until then each report replaces
    // `progress`.
    set({ downloaded: await downloadAndInstallDesktopUpdate((progress) => set({ progress })) })
  } catch (error) {
    set({ error })
  } finally {
    set({ downloading: false })
  }
}

export async function restartToUpdate(): Promise<void> {
  set({ installing: true, error: null })
  // `installing` is taken back on failure alone, since success ends in a restart.
  await invokeDesktopCommand('desktop_restart_to_update').catch((error: unknown) => set({ installing: false, error }))
}
