import { getRuntimeKey } from './endpoint'

export type RuntimeGuard = {
  runtimeKey: string
  isCurrent(): boolean
  /** Throws "Runtime changed" when the window talks to another server by now. */
  assertCurrent(): void
}

/**
 * Every asynchronous flow takes one of these before its first wait and asks it after each wait:
 * an answer of the server the window has left must not land in the data of the new one.
 */
export function captureRuntime(): RuntimeGuard {
  const runtimeKey = getRuntimeKey()
  const isCurrent = () => getRuntimeKey() === runtimeKey
  return {
    runtimeKey,
    isCurrent,
    assertCurrent() {
      if (!isCurrent()) throw new Error('Runtime changed')
    },
  }
}
