/*
 * Feeds the diagnostic buffer from three sources: changes in four stores, errors of the window
 * and, unless switched off, console calls. The sources stay attached throughout; whether their
 * events are kept is decided by one flag, set at the start and again when the server changes. Each
 * start and each change of server also takes a snapshot, so that later changes have something to
 * be read against. Sessions and directories are written down as labels, not as their values.
 */
import { useConfigStore } from '../../../config/config-store'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../../../runtime/endpoint'
import { isServerOnThisDevice } from '../../../runtime/server-place'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useUIStore } from '../../../shell/ui-store'
import { type EarlyError, takeEarlyErrors } from '../early-errors'
import { captureConsole } from './capture-console'
import { describeError, describeUncaughtError } from './describe-errors'
import { recordDiagnosticEvent } from './event-buffer'
import { diagnosticLabel, forgetLabels } from './labels'
import { forgetToldHistory, probeServerHealth } from './server-health'

/**
 * Keeps a record of what happens in this window, for reports about a fault. Only while its server runs on this device: of another
 * machine nothing is written down. Answers how to stop.
 */
export function startDiagnosticCapture(options: { captureConsole?: boolean } = {}): () => void {
  let runtimeKey = getRuntimeKey()
  let isActive = isServerOnThisDevice()
  // Reads the flag at each call, so a change of server takes effect for sources that are attached
  // already.
  const record = (source: string, action: string, detail?: string, at = Date.now()) => {
    if (isActive) recordDiagnosticEvent({ at, source, action, ...(detail && { detail }) })
  }

  function takeSnapshot(): void {
    if (!isActive) return
    const at = Date.now()
    // Session and directory are taken out of the state, so the snapshot tells only whether there
    // is one.
    const { session, directory, ...state } = readState()
    record('ui', 'state snapshot', JSON.stringify({ ...state, session: Boolean(session), directory: Boolean(directory) }), at)
    if (session) record('ui', 'session selection snapshot', diagnosticLabel('session', session), at)
    if (directory) record('ui', 'directory selection snapshot', diagnosticLabel('directory', directory), at)
    void probeServerHealth(recordDiagnosticEvent, { repeatHistory: false })
  }

  const stopFollowingServer = onRuntimeEndpointChanged(() => {
    // A server may be announced again without having changed; then labels and history stay valid.
    if (getRuntimeKey() === runtimeKey) return
    runtimeKey = getRuntimeKey()
    isActive = isServerOnThisDevice()
    // Both are forgotten before the snapshot, which otherwise would use labels from the former
    // server.
    forgetLabels()
    forgetToldHistory()
    takeSnapshot()
  })
  const stops = [
    stopFollowingServer,
    followState((action, detail) => record('ui', action, detail)),
    followErrors((action, detail, at) => record('renderer', action, detail, at)),
    ...(options.captureConsole === false ? [] : [captureConsole(() => isActive)]),
  ]
  takeSnapshot()
  return () => stops.forEach((stop) => stop())
}

function readState() {
  const { isInitialized, isConnected } = useConfigStore.getState()
  return {
    initialized: isInitialized,
    connected: isConnected,
    stream: useUIStore.getState().eventStreamStatus,
    session: useSessionUiStore.getState().currentSessionId,
    directory: useDirectoryStore.getState().currentDirectory,
  }
}

function followState(record: (action: string, detail: string) => void): () => void {
  // Moves on even while nothing is recorded, so a change from that time is not reported later as a
  // new one.
  let known = readState()
  // Runs on every change in any of the four stores, most of which may concern other fields; only
  // comparing with the last look tells what to record.
  const look = () => {
    const now = readState()
    const before = known
    known = now
    for (const name of ['initialized', 'connected', 'stream'] as const) {
      if (now[name] !== before[name]) record(`${name} changed`, String(now[name]))
    }
    for (const name of ['session', 'directory'] as const) {
      // Closing a session gives its label after "from=" and "none" after "to=".
      const label = (value: string | null) => (value ? diagnosticLabel(name, value) : 'none')
      if (now[name] !== before[name]) record(`${name} changed`, `from=${label(before[name])} to=${label(now[name])}`)
    }
  }
  const stops = [useConfigStore, useUIStore, useSessionUiStore, useDirectoryStore].map((store) => store.subscribe(look))
  return () => stops.forEach((stop) => stop())
}

function followErrors(record: (action: string, detail: string | undefined, at: number) => void): () => void {
  const tell = (event: EarlyError | Event) => {
    // An event's time counts from the page's time origin. An origin of 1000.4 and a stamp of 250.3
    // make 1250.7, recorded as 1251. Early errors thus keep the time they happened.
    const at = Math.round(performance.timeOrigin + event.timeStamp)
    // Rejections are known by their reason and script errors by their class; what remains is a
    // resource that failed to load, which has no error to describe.
    if ('reason' in event) record('unhandled rejection', describeError(event.reason), at)
    else if (event instanceof ErrorEvent) record('uncaught exception', describeUncaughtError(event, location.href), at)
    else record('resource error', undefined, at)
  }
  const tellPolicy = () => record('content security policy violation', undefined, Date.now())
  // Errors from before this start are told first, so they precede the live ones in the buffer.
  takeEarlyErrors().forEach(tell)
  // Failed resources send an error event that does not bubble, so the window hears of it only in
  // the capture phase. Removing the listener needs the same flag.
  window.addEventListener('error', tell, true)
  window.addEventListener('unhandledrejection', tell)
  document.addEventListener('securitypolicyviolation', tellPolicy)
  return () => {
    window.removeEventListener('error', tell, true)
    window.removeEventListener('unhandledrejection', tell)
    document.removeEventListener('securitypolicyviolation', tellPolicy)
  }
}
