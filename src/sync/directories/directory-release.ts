import type { ChildStoreState } from './child-store'

/** OpenCode keeps a folder's services running until it is told that nobody needs them. */
export type DirectoryUse = 'unknown' | 'busy' | 'free'

type Options = {
  isCurrentDirectory(directory: string): boolean
  directoryUse(directory: string): DirectoryUse
  release(directory: string): Promise<unknown>
  /** Null: the folder's services stay. */
  releaseDelayMs(directory: string): number | null
}

export type DirectoryReleasePolicy = {
  directoryChanged(previous: string, next: string): void
  dispose(): void
}

/** Releases folders some time after the user has left them, once nothing works there any more. */
export function createDirectoryReleasePolicy(options: Options): DirectoryReleasePolicy {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  let isDisposed = false

  function cancel(directory: string): void {
    clearTimeout(timers.get(directory))
    timers.delete(directory)
  }

  function schedule(directory: string): void {
    const delay = options.releaseDelayMs(directory)
    if (delay === null) return
    cancel(directory)
    timers.set(
      directory,
      setTimeout(() => {
        timers.delete(directory)
        if (options.isCurrentDirectory(directory)) return
        const use = options.directoryUse(directory)
        if (use === 'busy') schedule(directory)
        if (use === 'free') void options.release(directory).catch(() => {})
      }, delay),
    )
  }

  return {
    directoryChanged(previous, next) {
      if (isDisposed || previous === next) return
      cancel(next)
      if (previous) schedule(previous)
    },
    dispose() {
      isDisposed = true
      for (const directory of [...timers.keys()]) cancel(directory)
    },
  }
}

/** `isAtWork`: something outside the folder's store works there. */
export function classifyDirectoryUse(state: ChildStoreState | undefined, isAtWork: boolean): DirectoryUse {
  if (!state) return 'unknown'
  const isSessionAtWork = Object.values(state.session_status).some(({ type }) => type !== 'idle')
  const isWaiting = [...Object.values(state.permission), ...Object.values(state.form)].some((requests) => requests.length > 0)
  return isAtWork || isSessionAtWork || isWaiting ? 'busy' : 'free'
}
