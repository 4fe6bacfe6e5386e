/*
 * Reaches the desktop shell through globals on the window and turns its untyped answers into
 * checked values. Commands and dialogs go through the bridge, which is null outside the shell, so
 * its users have to deal with its absence. The verdict about the first server takes two steps: the
 * raw global is validated into an outcome, and a separate function maps that to a screen without
 * reading a global itself. The pickers turn cancelling and failing dialogs into result objects.
 * Nothing is cached here: each call reads the globals anew.
 */
import { isRecord } from '../lib/is-record'
import { readHostGlobal, readHostText } from './host-globals'
import { isDesktopShell } from './platform'
import { isServerOnThisDevice } from './server-place'

export type DesktopFileFilter = { name: string; extensions: string[] }

export type DesktopDialogOptions = {
  directory: boolean
  multiple: boolean
  title: string
  defaultPath?: string
  filters?: DesktopFileFilter[]
  /** Asks for a grant with which the server may read a file outside the known folders. */
  returnGrant?: boolean
}

/** What the desktop shell puts on the window as `__MORVALEN_DESKTOP__`. */
export type DesktopBridge = {
  /** Rejects when the shell refuses or fails the command. */
  invoke(command: string, args?: Record<string, unknown>): Promise<unknown>
  /**
   * Resolves to the function that ends the subscription. That function may itself be asynchronous,
   * so whoever needs the end of it has to await it.
   */
  listen(event: string, handler: (event: { payload: unknown }) => void): Promise<() => void | Promise<void>>
  openExternal(url: string): Promise<void>
  openDialog(options: DesktopDialogOptions): Promise<string | { path: string; outsideFileGrant?: string } | null>
  /** Empty when the file has no path. */
  getPathForFile(file: File): string
}

/**
 * The cast checks nothing, which is why the pickers test for `openDialog` itself and not just for
 * a bridge.
 */
export function getDesktopBridge(): DesktopBridge | null {
  return isDesktopShell() ? (readHostGlobal('__MORVALEN_DESKTOP__') as DesktopBridge) : null
}

/**
 * Being async, it turns a missing bridge into a rejection and not a synchronous throw, so one
 * `catch` on the promise covers that and a refusal by the shell.
 */
export async function invokeDesktopCommand(command: string, args?: Record<string, unknown>): Promise<unknown> {
  const bridge = getDesktopBridge()
  if (!bridge) throw new Error('The desktop application is not available')
  return bridge.invoke(command, args)
}

/** The user's home folder as the shell names it, or null. */
export function getDesktopHomeDirectory(): string | null {
  // An empty text counts as no home folder.
  return isDesktopShell() ? readHostText('__MORVALEN_HOME__') || null : null
}

/** Whether the window works with the desktop application's own server, to which alone its dialogs and programs belong. */
export function isDesktopLocalRuntime(): boolean {
  return isDesktopShell() && isServerOnThisDevice()
}

// ---- boot outcome: the shell's verdict about which server the main window starts on

export type DesktopBootOutcome = { localAvailable?: false } & (
  | { target: 'local'; status: 'ok'; sshStartupFallbackHostId?: string }
  | { target: 'local'; status: 'unreachable' }
  | { target: 'remote'; status: 'ok' | 'unreachable' | 'incompatible' | 'wrong-service'; hostId: string; url: string }
  | { target: 'remote'; status: 'missing'; hostId: string }
  | { target: null; status: 'not-configured' }
)

type BootValidation = { valid: false } | { valid: true; outcome: DesktopBootOutcome }

/**
 * Builds the outcome anew from the fields that belong to its case, so whatever else the shell
 * sends is dropped. One wrong field makes the whole value invalid: remote and "ok" with a `hostId`
 * but no `url` is refused, while remote and "missing" with the same fields is accepted.
 */
export function validateDesktopBootOutcome(value: unknown): BootValidation {
  if (!isRecord(value)) return { valid: false }
  const { target, status, hostId, url, sshStartupFallbackHostId: fallback } = value
  // Only a literal false is carried on. True, a missing field and other types all leave it out, so
  // readers compare with `=== false`.
  const localAvailable = value.localAvailable === false ? { localAvailable: false as const } : {}
  const accept = (outcome: DesktopBootOutcome): BootValidation => ({ valid: true, outcome: { ...outcome, ...localAvailable } })

  if (target === 'local' && status === 'ok') {
    // A fallback that is empty or no string doesn't spoil the outcome. Spreading the resulting
    // false or empty text adds no field.
    return accept({ target, status, ...(typeof fallback === 'string' && fallback && { sshStartupFallbackHostId: fallback }) })
  }
  if (target === 'local' && status === 'unreachable') return accept({ target, status })
  if (target === null && status === 'not-configured') return accept({ target, status })
  if (target !== 'remote' || typeof hostId !== 'string') return { valid: false }
  // Has to stand before the check of `url`, which this status does without.
  if (status === 'missing') return accept({ target, status, hostId })
  // Comparing the literals one by one narrows `status` from unknown to the union that the
  // outcome's type demands.
  if (status !== 'ok' && status !== 'unreachable' && status !== 'incompatible' && status !== 'wrong-service') return { valid: false }
  return typeof url === 'string' ? accept({ target, status, hostId, url }) : { valid: false }
}

/** The shell may inject the outcome after the page has started: "not-injected" can still change. */
export function readDesktopBootOutcomeStatus(): 'not-injected' | 'valid' | 'malformed' {
  const value = readHostGlobal('__MORVALEN_DESKTOP_BOOT_OUTCOME__')
  // Tested before validation, which would call both values malformed although the outcome may
  // still come.
  if (value === undefined || value === null) return 'not-injected'
  return validateDesktopBootOutcome(value).valid ? 'valid' : 'malformed'
}

/**
 * Null stands for "not injected" as well as "malformed"; `readDesktopBootOutcomeStatus` tells the
 * two apart.
 */
export function getDesktopBootOutcome(): DesktopBootOutcome | null {
  const validation = validateDesktopBootOutcome(readHostGlobal('__MORVALEN_DESKTOP_BOOT_OUTCOME__'))
  return validation.valid ? validation.outcome : null
}

export type DesktopBootScreen = { localAvailable?: false } & (
  | { screen: 'main'; hostId?: string; url?: string }
  | { screen: 'chooser' }
  | {
      screen: 'recovery'
      variant: 'remote-unreachable' | 'remote-incompatible' | 'remote-wrong-service' | 'remote-missing'
      hostId: string
      url?: string
    }
)

/** The first screen of the main window; null where no desktop shell decided one. */
export function resolveDesktopBootScreen(start: {
  isDesktopShell: boolean
  bootOutcome: DesktopBootOutcome | null
}): DesktopBootScreen | null {
  const outcome = start.bootOutcome
  if (!start.isDesktopShell || !outcome) return null
  const localAvailable = outcome.localAvailable === false ? { localAvailable: false as const } : {}
  // Takes the local targets and the null one: only local with "ok" leads to the main screen, while
  // local "unreachable" and "not-configured" both lead to the chooser.
  if (outcome.target !== 'remote') return { screen: outcome.status === 'ok' ? 'main' : 'chooser', ...localAvailable }
  const { hostId } = outcome
  if (outcome.status === 'missing') return { screen: 'recovery', variant: 'remote-missing', hostId, ...localAvailable }
  const { status, url } = outcome
  if (status === 'ok') return { screen: 'main', hostId, url, ...localAvailable }
  // Three statuses are left here, and each gives its variant by name: "wrong-service" becomes
  // "remote-wrong-service". A new remote status therefore needs a variant of the matching name.
  return { screen: 'recovery', variant: `remote-${status}`, hostId, url, ...localAvailable }
}

// ---- native pickers

type PickedPath = { success: true; path: string } | { success: false; error: string }
type PickedFile = { success: true; path: string; outsideFileGrant?: string } | { success: false; error: string }

export async function pickDesktopDirectory(title: string, defaultPath?: string): Promise<PickedPath> {
  const bridge = getDesktopBridge()
  if (typeof bridge?.openDialog !== 'function') return { success: false, error: 'Native directory picker not available' }
  try {
    const options = { directory: true, multiple: false, title }
    // An empty default path is left out, not handed to the shell.
    const picked = await bridge.openDialog(defaultPath ? { ...options, defaultPath } : options)
    if (typeof picked === 'string') return { success: true, path: picked }
    return { success: false, error: 'Directory selection cancelled' }
  } catch (error) {
    console.warn('Failed to request directory access', error)
    return { success: false, error: messageOf(error) }
  }
}

/** Elsewhere a page has a field for files. */
export const hasDesktopFilePicker = () => isDesktopLocalRuntime() && typeof getDesktopBridge()?.openDialog === 'function'

export async function pickDesktopFile({
  title,
  filters,
  defaultPath,
}: {
  title: string
  filters?: DesktopFileFilter[]
  defaultPath?: string
}): Promise<PickedFile> {
  // A shell window that works with a server elsewhere gets the same refusal as a page without a
  // shell.
  const bridge = isDesktopLocalRuntime() ? getDesktopBridge() : null
  if (typeof bridge?.openDialog !== 'function') return { success: false, error: 'Native file picker not available' }
  try {
    const picked: unknown = await bridge.openDialog({
      directory: false,
      multiple: false,
      title,
      returnGrant: true,
      ...(filters && { filters }),
      ...(defaultPath && { defaultPath }),
    })
    // Brings both shapes of answer to one: the text "/a/b.txt" becomes a path without a grant, and
    // null becomes a path of null, which the next line reports as cancelled.
    const { path, outsideFileGrant: grant } = isRecord(picked) ? picked : { path: picked, outsideFileGrant: undefined }
    if (typeof path !== 'string' || !path) return { success: false, error: 'File selection cancelled' }
    return { success: true, path, ...(typeof grant === 'string' && { outsideFileGrant: grant }) }
  } catch (error) {
    console.warn('Failed to request file access', error)
    return { success: false, error: messageOf(error) }
  }
}

/**
 * A promise can reject with any value, so what is no Error is turned into text.
 */
function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
