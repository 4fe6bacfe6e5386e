import { create } from 'zustand'
import { pause } from '../../lib/pause'
import type { WorktreeBootstrap } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath, parentDirectory } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { describeFailure } from '../../sessions/describe-failure'
import { notify } from '../notify'
import { readWorktreeBootstrap } from './worktree-server'

// A new worktree takes its time: the server checks it out and then runs the project's setup commands in it.

/** By normalised path, the worktrees that were made in this window. A session may work in a folder of one: `findBootstrap`. */
export const useWorktreeBootstrapStore = create<{ entries: ReadonlyMap<string, WorktreeBootstrap> }>()(() => ({ entries: new Map() }))

registerRuntimeReset('caches', () => useWorktreeBootstrapStore.setState({ entries: new Map() }))

type Entries = ReadonlyMap<string, WorktreeBootstrap>

/** The worktree around a folder. */
function findWorktreePath(entries: Entries, directory: string | null | undefined): string | undefined {
  if (entries.size === 0) return undefined
  let folder: string | null = normalizePath(directory)
  while (folder && !entries.has(folder)) folder = parentDirectory(folder)
  return folder || undefined
}

export function findBootstrap(entries: Entries, directory: string | null | undefined): WorktreeBootstrap | undefined {
  return entries.get(findWorktreePath(entries, directory) ?? '')
}

export function getWorktreeBootstrapState(directory: string): WorktreeBootstrap | undefined {
  return findBootstrap(useWorktreeBootstrapStore.getState().entries, directory)
}

export function recordWorktreeBootstrapStatus(directory: string, bootstrap: WorktreeBootstrap): void {
  const key = findWorktreePath(useWorktreeBootstrapStore.getState().entries, directory) ?? normalizePath(directory)
  if (key) useWorktreeBootstrapStore.setState(({ entries }) => ({ entries: new Map(entries).set(key, bootstrap) }))
}

export function forgetWorktreeBootstrap(directory: string): void {
  useWorktreeBootstrapStore.setState(({ entries }) => {
    const kept = new Map(entries)
    kept.delete(normalizePath(directory))
    return { entries: kept }
  })
}

// ---- waiting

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
