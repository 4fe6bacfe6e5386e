/*
 * Keeps the folders in which an action runs in useRunningActions, as one string with a folder per
 * line. The server's list is read at the start and again when terminals change or the stream
 * connects.
 */
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useRunningActions } from '../../shell/running-actions'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { listTerminals } from '../sessions/terminal-calls'

const live = new Set(['starting', 'running', 'stopping'])

export function isActionLive(status: string | undefined): boolean {
  return status !== undefined && live.has(status)
}

let requests = 0

async function readActionFolders(): Promise<void> {
  const runtime = captureRuntime()
  // If readings 1 and 2 overlap, the counter stands at 2 when 1 answers, so 1 is dropped whichever
  // comes first.
  const request = (requests += 1)
  const terminals = await listTerminals()
  if (!runtime.isCurrent() || request !== requests) return
  // Narrower than isActionLive: starting and stopping do not count. Two runs in /a and one in /b
  // give "/a" and "/b" once each.
  const folders = terminals.flatMap(({ cwd, action, status }) => (action && status === 'running' ? normalizePath(cwd) : []))
  useRunningActions.setState({ folders: [...new Set(folders)].join('\n') })
}

/**
 * Lets lists of projects and sessions know where something runs. The server is asked: the window itself knows only the terminals of
 * folders that it has shown.
 */
export function followActionFolders(): () => void {
  const read = () => {
    readActionFolders().catch((error: unknown) => console.warn('[terminal] nobody could tell where actions run', error))
  }
  const stops = [
    subscribeAppEvents(({ type }) => type === 'terminals-changed' && read()),
    followStream(({ type }) => type === 'connected' && read()),
  ]
  read()
  return () => stops.forEach((stop) => stop())
}

registerRuntimeReset('caches', () => useRunningActions.setState({ folders: '' }))
