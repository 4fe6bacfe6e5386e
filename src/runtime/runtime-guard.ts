import { withCode } from '../lib/error-code'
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
      if (!isCurrent()) throw runtimeChangedError()
    },
  }
}

/** The window talks to another server than the one that something was meant for. */
export function runtimeChangedError(message = 'Runtime changed'): Error {
  return withCode(new Error(message), 'server-changed')
}
