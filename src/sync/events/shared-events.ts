import type { StreamPayload } from '../../contract/opencode'
import { getRuntimeKey } from '../../runtime/endpoint'

/** A reading tab answers at once. One that does not may be frozen. */
const longestSilence = 5_000
const question = 'who reads?'
const signOfLife: StreamPayload = { type: 'morvalen:heartbeat', properties: {} }

/**
 * A stream of server-sent events holds one of the six connections that a browser allows to a server, over all its tabs. So one
 * tab reads it and tells the others. For them it ends when that tab is gone, and whoever begins anew first reads for all.
 */
export async function* readSharedEvents(read: () => AsyncIterable<StreamPayload>, signal: AbortSignal): AsyncGenerator<StreamPayload> {
  const locks = globalThis.navigator?.locks
  // Pages that came over an insecure connection have no locks.
  if (!locks) return yield* read()
  const name = `morvalen-events ${getRuntimeKey()}`
  const channel = new BroadcastChannel(name)
  const release = await takeLock(locks, name)
  try {
    if (release) yield* readForAll(channel, read())
    else if ((yield* listen(channel, awaitLock(locks, name, signal), signal)) === 'silent') yield* read()
  } finally {
    release?.()
    channel.close()
  }
}

async function* readForAll(channel: BroadcastChannel, events: AsyncIterable<StreamPayload>): AsyncGenerator<StreamPayload> {
  let isConnected = false
  channel.onmessage = ({ data }) => {
    if (data === question && isConnected) channel.postMessage(signOfLife)
  }
  for await (const event of events) {
    isConnected = true
    channel.postMessage(event)
    yield event
  }
}

async function* listen(
  channel: BroadcastChannel,
  readerGone: Promise<void>,
  signal: AbortSignal,
): AsyncGenerator<StreamPayload, 'over' | 'silent'> {
  const waiting: StreamPayload[] = []
  let end: 'over' | 'silent' | null = null
  let wake = () => {}
  const finish = (reason: 'over' | 'silent') => {
    end ??= reason
    wake()
  }
  const timer = setTimeout(finish, longestSilence, 'silent')
  channel.onmessage = ({ data }) => {
    if (data === question) return
    clearTimeout(timer)
    waiting.push(data as StreamPayload)
    wake()
  }
  signal.addEventListener('abort', () => finish('over'))
  void readerGone.then(() => finish('over'))
  channel.postMessage(question)
  try {
    while (!end) {
      yield* waiting.splice(0)
      if (waiting.length === 0 && !end) await new Promise<void>((resolve) => (wake = resolve))
    }
    return end
  } finally {
    clearTimeout(timer)
  }
}

/** Answers how to give the lock back; null when another tab has it. */
function takeLock(locks: LockManager, name: string): Promise<(() => void) | null> {
  return new Promise((resolve, reject) => {
    locks
      .request(name, { ifAvailable: true }, (lock) => {
        if (!lock) return resolve(null)
        return new Promise<void>((release) => resolve(release))
      })
      .catch(reject)
  })
}

/** Resolves once whoever has the lock has given it back; never after the end. */
function awaitLock(locks: LockManager, name: string, signal: AbortSignal): Promise<void> {
  return locks.request(name, { signal }, () => {}).catch(() => {})
}
