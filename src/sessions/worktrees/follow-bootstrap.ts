import type { WorktreeBootstrap } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../describe-failure'
import { notify } from '../notify'
import { getWorktreeBootstrapState, recordWorktreeBootstrapStatus } from './worktree-bootstrap'
import { readWorktreeBootstrap } from './worktree-server'

// For those who wait until a new worktree is set up.

const checkoutTimeout = 5 * 60_000
const pollInterval = 1_000

type Pace = { checkoutTimeoutMs?: number; pollIntervalMs?: number }
/** "setup": the setup commands have run, too. */
export type BootstrapRequirement = 'checkout' | 'setup'

function meets({ status, setup }: WorktreeBootstrap, requirement: BootstrapRequirement): boolean {
  // The setup begins once the files stand.
  if (requirement === 'checkout') return status === 'ready' || setup === 'failed'
  return status === 'ready' && (setup === 'none' || setup === 'done')
}

/** Follows the server's state, entry by entry, until the worktree is removed or made again, or takes too long. */
async function* followBootstrap(directory: string, pace: Pace): AsyncGenerator<WorktreeBootstrap> {
  const { checkoutTimeoutMs = checkoutTimeout, pollIntervalMs = pollInterval } = pace
  const runtime = captureRuntime()
  // A folder of which nothing is known yet takes whatever version the server names first.
  let version = getWorktreeBootstrapState(directory)?.lifecycleVersion || null
  const deadline = Date.now() + checkoutTimeoutMs
  for (;;) {
    const read = await readWorktreeBootstrap(directory).catch((error: unknown) => {
      if (isTransientNetworkError(error)) return undefined
      throw error
    })
    runtime.assertCurrent()
    if (read === null) return
    if (read) {
      version ??= read.lifecycleVersion
      if (read.lifecycleVersion !== version) return
      recordWorktreeBootstrapStatus(directory, read)
      yield read
    }
    // Setup commands may take as long as they like.
    if (getWorktreeBootstrapState(directory)?.status !== 'ready' && Date.now() >= deadline) {
      yield markFailed(directory, translateNow('worktree.bootstrap.toast.timeoutDescription'))
      return
    }
    await pause(pollIntervalMs)
  }
}

function markFailed(directory: string, error: string): WorktreeBootstrap {
  const { lifecycleVersion = 0, setup = 'none' } = getWorktreeBootstrapState(directory) ?? {}
  const failed: WorktreeBootstrap = { status: 'failed', setup, error, lifecycleVersion }
  recordWorktreeBootstrapStatus(directory, failed)
  return failed
}

/** Rejects when the worktree can't be set up, or is gone. */
export async function waitForWorktreeBootstrap(directory: string, requirement: BootstrapRequirement, pace: Pace = {}): Promise<void> {
  for await (const bootstrap of followBootstrap(directory, pace)) {
    if (meets(bootstrap, requirement)) return
    if (bootstrap.status === 'failed') throw new Error(bootstrap.error || translateNow('worktree.bootstrap.toast.failedDescription'))
  }
  throw new Error(translateNow('worktree.bootstrap.toast.removed'))
}

export type BootstrapWatch = Pace & {
  onReady?(bootstrap: WorktreeBootstrap): void
  onFailed?(bootstrap: WorktreeBootstrap): void
}

const watched = new Set<string>()

/** Follows a worktree that is being set up, and tells the user when that fails. */
export function watchWorktreeBootstrap(directory: string, watch: BootstrapWatch = {}): void {
  const key = `${getRuntimeKey()}\n${normalizePath(directory)}`
  const known = getWorktreeBootstrapState(directory)
  if (!known || known.status === 'failed' || meets(known, 'setup') || watched.has(key)) return
  watched.add(key)
  void follow(directory, watch).finally(() => watched.delete(key))
}

async function follow(directory: string, watch: BootstrapWatch): Promise<void> {
  const runtimeKey = getRuntimeKey()
  const fail = async (bootstrap: WorktreeBootstrap) => {
    watch.onFailed?.(bootstrap)
    const description = bootstrap.error || { key: 'worktree.bootstrap.toast.failedDescription' as const }
    notify('error', 'worktree.bootstrap.toast.failed', description)
  }
  let isReady = false
  try {
    for await (const bootstrap of followBootstrap(directory, watch)) {
      if (bootstrap.status === 'failed') return await fail(bootstrap)
      if (bootstrap.status === 'ready' && !isReady) watch.onReady?.(bootstrap)
      isReady ||= bootstrap.status === 'ready'
      if (meets(bootstrap, 'setup')) return
    }
  } catch (error) {
    if (runtimeKey === getRuntimeKey()) await fail(markFailed(directory, describeFailure(error) ?? ''))
  }
}
