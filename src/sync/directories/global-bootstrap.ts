import type { ServerHealth } from '../../contract/access'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { withCode } from '../../lib/error-code'
import { ServerCallError } from '../../runtime/call-server'
import { serverFolders } from '../../runtime/files/server-folders'
import { opencodeClient } from '../../runtime/opencode/client'
import type { ProjectRecord } from '../../runtime/opencode/records'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { GlobalSync } from '../global-sync-state'
import { compareIds } from '../messages/message-order'
import { neighbour } from '../neighbours'
import { retryTransient } from '../retry'

const healthProbeTime = 4_000

/**
 * Reads where OpenCode works, its configuration and its projects. Never rejects: `set` learns of a failure, too. Answers
 * whether everything could be read.
 */
export async function runGlobalBootstrap(set: (change: Partial<GlobalSync>) => void): Promise<boolean> {
  const runtime = captureRuntime()
  const read = <Result>(task: () => Promise<Result>) => {
    return retryTransient(() => {
      runtime.assertCurrent()
      return task()
    })
  }
  // An isolated space has an agent of its own, which may stand still and knows nothing of the user's machine. A deleted one has no original.
  const shown = opencodeClient.getDirectory() ?? ''
  const original = neighbour('originalOfFolder')?.(shown) ?? shown
  const folder = spaceIdOfDirectory(original) === null ? original : null
  const chatDirectories = neighbour('ensureChatDirectoriesLoaded')?.().catch(() => {})
  const tasks = await Promise.allSettled([
    read(async () => {
      const [location, home] = await Promise.all([folder === null ? null : opencodeClient.getLocation(folder), serverFolders.getHome()])
      set({ path: { directory: location?.directory ?? '', worktree: location?.project.directory ?? '', home: home ?? '' } })
    }),
    read(async () => set({ config: folder === null ? {} : await opencodeClient.getConfig(folder) })),
    read(async () => set({ projects: selectProjects(await opencodeClient.listProjects()) })),
  ])
  await chatDirectories
  if (!runtime.isCurrent()) return false

  const failures = tasks.flatMap((task) => (task.status === 'rejected' ? [task.reason as unknown] : []))
  if (failures.length > 0) console.warn('[bootstrap] global bootstrap failed', failures[0])
  const isUnreachable = failures.length === tasks.length
  const error = isUnreachable ? await findCause(failures[0] as Error) : undefined
  set({ ready: true, error })
  return failures.length === 0
}

/** The server knows more about why OpenCode does not answer. */
async function findCause(failure: Error): Promise<Error> {
  try {
    const response = await runtimeFetch('/health', { signal: AbortSignal.timeout(healthProbeTime) })
    const health = response.ok ? ((await response.json()) as Partial<ServerHealth>) : {}
    const { lastOpenCodeError: error, openCodeTrouble: trouble } = health
    if (error) return new ServerCallError(error, response.status, trouble?.code, trouble)
    return health.openCodeRunning === false ? withCode(new Error('OpenCode is not running'), 'agent-stopped') : failure
  } catch {
    return failure
  }
}

/** Projects with a folder, in a stable order; those of OpenCode's own tests are no projects of the user. */
export function selectProjects(projects: readonly ProjectRecord[]): ProjectRecord[] {
  return projects
    .filter(({ worktree }) => worktree && !worktree.includes('opencode-test'))
    .sort((one, other) => compareIds(one.id, other.id))
}
