/*
 * Collects hints that a folder's git state may have changed and gives them to the handlers as one
 * hint for each folder. Hints come in directly or from tool calls that have just ended, wait in a
 * shared map under the normalized folder, and go out when the timer of the first one fires. A
 * runtime reset throws away whatever is still waiting.
 */
import { isFileChangeTool, isScriptTool, isShellTool } from '../../lib/tool-names'
import { normalizePath } from '../../lib/paths'
import type { PartRecord } from '../../runtime/opencode/records'
import { getToolFileEntryPath, getToolMetadataFiles } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** Something may have changed the folder's git state; without `paths` anything in it. */
export type GitRefreshHint = { directory: string; paths?: string[] }

/** An agent changes many files in a row: their hints go out as one. */
const collectingTime = 300

const handlers = new Set<(hint: GitRefreshHint) => void>()
/**
 * Null paths stand for the whole folder.
 */
const pending = new Map<string, { timer: ReturnType<typeof setTimeout>; paths: Set<string> | null }>()

export function onGitRefreshHint(handler: (hint: GitRefreshHint) => void): () => void {
  handlers.add(handler)
  return () => void handlers.delete(handler)
}

export function requestGitRefresh({ directory, paths }: GitRefreshHint): void {
  const key = normalizePath(directory)
  // With no handler the hint is dropped, not kept for one that registers later.
  if (!key || handlers.size === 0) return
  const known = pending.get(key)
  if (known) {
    // a.ts followed by b.ts gives both. One hint without paths turns the entry to null, and a
    // later c.ts leaves it so. The timer is not restarted, so a steady stream of hints cannot put
    // off the refresh beyond 300 ms.
    if (paths && known.paths) for (const path of paths) known.paths.add(path)
    else known.paths = null
    return
  }
  const timer = setTimeout(() => tell(key), collectingTime)
  pending.set(key, { timer, paths: paths ? new Set(paths) : null })
}

function tell(directory: string): void {
  const paths = pending.get(directory)?.paths
  // Removed before the handlers run, so that a hint raised by one of them starts a new timer and
  // is not added to an entry already sent.
  pending.delete(directory)
  for (const handler of [...handlers]) handler(paths ? { directory, paths: [...paths] } : { directory })
}

/** Asks for a refresh when a tool that changes files or runs commands has ended. */
export function requestGitRefreshForToolTransition(directory: string, before: PartRecord | undefined, after: PartRecord): void {
  if (after.type !== 'tool' || !isEnded(after) || (before && isEnded(before))) return
  if (isFileChangeTool(after.tool)) {
    const files = getToolMetadataFiles('metadata' in after.state ? after.state.metadata : undefined)
    const paths = files.flatMap((file) => getToolFileEntryPath(file) ?? [])
    // An empty list would go out as a hint that names no file at all, so a call without known
    // paths asks for the whole folder.
    requestGitRefresh(paths.length > 0 ? { directory, paths } : { directory })
  } else if (isShellTool(after.tool) || isScriptTool(after.tool)) requestGitRefresh({ directory })
}

function isEnded(part: PartRecord): boolean {
  return part.type === 'tool' && (part.state.status === 'completed' || part.state.status === 'error')
}

function cancelPendingGitRefreshes(): void {
  // A timer left running would find no entry in tell and send a hint for the whole folder after
  // the reset.
  for (const { timer } of pending.values()) clearTimeout(timer)
  pending.clear()
}

registerRuntimeReset('caches', cancelPendingGitRefreshes)
