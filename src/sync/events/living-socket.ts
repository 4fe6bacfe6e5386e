import { streamQuestion } from '../../contract/opencode'
import { observeRequests, runtimeFetch } from '../../runtime/request'
import { reportRouteTrouble } from '../../runtime/route-trouble'
import type { RuntimeSocket } from '../../runtime/transport'
import { useSessionStatusStore } from '../activity/session-status-store'

// In a lift, a tunnel or another network a connection dies without a word, and the browser says so only minutes later. So whenever there
// is a reason for doubt the server is asked over the same socket. While it keeps silent the next connection is made, and whichever of the
// two speaks first goes on: on a line that is merely slow nothing breaks.

/** The server says something every 10 s. */
const usualSilence = 12_000
/** An agent at work mostly says something sooner, and somebody waits for it. Doubled while it has nothing to say. */
const silenceAtWork = 2_000
const checkInterval = 1_000
/** A request that waits longer is a reason for doubt. */
const usualAnswer = 3_000
const leastPatience = 1_500
const longestPatience = 10_000
const longestOpening = 4_000

/** On a slow line, or from a busy server, every answer takes its time. */
let patience = leastPatience

type Message = { data: string | ArrayBuffer }
export type Successor = { socket: RuntimeSocket; messages: Message[] }

type Options = {
  /** Aborted when the socket has ended. */
  signal: AbortSignal
  /** Whether another connection can go on where this one ends. Else everything would have to be read again. */
  canResume(): boolean
  open(): RuntimeSocket
  /** The new connection has spoken first. */
  onSuccessor(successor: Successor): void
  onDead(): void
}

/** Finds out soon when the event stream's socket is dead. To be called before it says anything more. */
export function watchSocket(socket: RuntimeSocket, { signal, canResume, open, onSuccessor, onDead }: Options): void {
  let heardAt = Date.now()
  let askedAt: number | null = null
  let silence = silenceAtWork
  let timer: ReturnType<typeof setTimeout> | undefined
  let next: RuntimeSocket | null = null

  const endDoubt = () => {
    clearTimeout(timer)
    askedAt = null
    if (!next) return
    next.onmessage = next.onclose = null
    next.close()
    next = null
  }
  const ask = () => {
    if (askedAt !== null || isUnseen()) return
    askedAt = Date.now()
    socket.send(streamQuestion)
    // In two steps: after a moment in which the page stood still, the answer may be there and not yet read.
    timer = setTimeout(() => (timer = setTimeout(openNext, patience / 2)), patience / 2)
  }
  const openNext = () => {
    reportRouteTrouble()
    // Another way was found at once.
    if (signal.aborted) return
    if (!canResume()) {
      timer = setTimeout(onDead, longestPatience)
      return
    }
    patience = Math.min(2 * patience, longestPatience)
    timer = setTimeout(onDead, longestOpening)
    const opened = (next = open())
    opened.onclose = onDead
    opened.onmessage = (first) => {
      next = null
      const messages = [first]
      opened.onclose = null
      opened.onmessage = (message) => void messages.push(message)
      onSuccessor({ socket: opened, messages })
    }
  }

  const take = socket.onmessage
  socket.onmessage = (message) => {
    heardAt = Date.now()
    if (askedAt === null) silence = silenceAtWork
    else {
      patience = Math.min(Math.max(leastPatience, 2 * (heardAt - askedAt)), longestPatience)
      silence = Math.min(2 * silence, usualSilence)
      endDoubt()
    }
    take?.(message)
  }
  const interval = setInterval(() => {
    const isAtWork = useSessionStatusStore.getState().activeSessionIds.size > 0
    if (Date.now() - heardAt >= (isAtWork ? silence : usualSilence)) ask()
  }, checkInterval)
  const stopWatchingRequests = onUnanswered(ask)
  const { connection } = (globalThis.navigator ?? {}) as { connection?: EventTarget }
  connection?.addEventListener('change', ask, { signal })
  globalThis.window?.addEventListener('online', ask, { signal })
  globalThis.document?.addEventListener('visibilitychange', ask, { signal })
  signal.addEventListener('abort', () => {
    clearInterval(interval)
    stopWatchingRequests()
    endDoubt()
  })
}

/** Whether the window's server answers plain requests. */
export async function isServerThere(signal: AbortSignal): Promise<boolean> {
  const limited = AbortSignal.any([signal, AbortSignal.timeout(usualAnswer)])
  return runtimeFetch('/health', { cache: 'no-store', signal: limited }).then(
    ({ ok }) => ok,
    () => false,
  )
}

function isUnseen(): boolean {
  return globalThis.document?.visibilityState === 'hidden'
}

/** Calls back when the server has answered nothing at all for a while, although it was asked. */
function onUnanswered(handler: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const settle = () => {
    clearTimeout(timer)
    timer = undefined
  }
  const stop = observeRequests({
    started() {
      timer ??= setTimeout(() => {
        timer = undefined
        handler()
      }, usualAnswer)
    },
    answered: settle,
  })
  return () => {
    stop()
    settle()
  }
}
