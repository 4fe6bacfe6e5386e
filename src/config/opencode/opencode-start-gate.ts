/*
 * Holds callers back until OpenCode has first answered in this window. A wait ends with whichever
 * comes first: the config store reports a connection, the runtime changes, or the time runs out;
 * the last two reject with an OpenCodeStartError that carries its own code. Sends take the same
 * path with their own texts and are counted in the send gate store meanwhile. Once
 * hasEverConnected is set, calls return at once, even while the connection is down.
 */
import type { ErrorCode } from '../../lib/error-code'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useConfigStore } from '../config-store'
import { useSendGateStore } from './send-gate-store'

/** What a wait for OpenCode's first start fails with. The message is for the user. */
class OpenCodeStartError extends Error {
  override name = 'OpenCodeStartError'

  constructor(
    message: string,
    readonly code: ErrorCode,
  ) {
    super(message)
  }
}

export type OpenCodeStartGate = {
  /** OpenCode has yet to answer for the first time in this window. */
  isStarting(): boolean
  /** Waits while it is starting, at most `timeoutMs`. */
  waitForConnection(timeoutMs?: number): Promise<void>
}

type Texts = { timeout: string; switched: string }

const longestStart = 180_000
const sendTexts: Texts = {
  timeout: 'OpenCode did not start in time. The message was not sent.',
  switched: 'Message was not sent because the runtime changed.',
}

function isStarting(): boolean {
  const { isConnected, hasEverConnected } = useConfigStore.getState()
  return !isConnected && !hasEverConnected
}

export const openCodeStartGate: OpenCodeStartGate = {
  isStarting,
  async waitForConnection(timeoutMs = longestStart) {
    if (!isStarting()) return
    await waitForConnectionOrChange(timeoutMs, {
      timeout: 'OpenCode did not start in time.',
      switched: 'The runtime changed while OpenCode was starting.',
    })
  },
}

function waitForConnectionOrChange(timeoutMs: number, texts: Texts): Promise<void> {
  const runtime = captureRuntime()
  return new Promise((resolve, reject) => {
    // Every outcome goes through here, so the timer and both subscriptions are taken down together
    // and no later event reaches a finished wait.
    const settle = (failure?: OpenCodeStartError) => {
      clearTimeout(timer)
      stopWatchingStore()
      stopWatchingRuntime()
      if (failure) reject(failure)
      else resolve()
    }
    const leave = () => settle(new OpenCodeStartError(texts.switched, 'server-changed'))
    const timer = setTimeout(() => settle(new OpenCodeStartError(texts.timeout, 'agent-silent')), timeoutMs)
    const stopWatchingStore = useConfigStore.subscribe(({ isConnected }) => {
      // The runtime is checked before the connection: otherwise a connection to the new server
      // would release a send meant for the old one.
      if (!runtime.isCurrent()) leave()
      else if (isConnected) settle()
    })
    const stopWatchingRuntime = onRuntimeEndpointChanged(() => {
      if (!runtime.isCurrent()) leave()
    })
  })
}

/** Counts as a waiting send meanwhile, so that the composer can tell. */
export async function waitForOpenCodeBeforeSend(timeoutMs = longestStart): Promise<void> {
  if (isStarting()) await countAsWaitingSend(waitForConnectionOrChange(timeoutMs, sendTexts))
}

export async function countAsWaitingSend(wait: Promise<void>): Promise<void> {
  const countWaiting = (change: number) => {
    // Two sends at once count 0, 1, 2 and back to 0; the floor keeps the number from going
    // negative.
    useSendGateStore.setState(({ waitingSends }) => ({ waitingSends: Math.max(0, waitingSends + change) }))
  }
  countWaiting(1)
  try {
    await wait
  } finally {
    // Runs after a rejection too, or a send that timed out would count as waiting for good.
    countWaiting(-1)
  }
}
