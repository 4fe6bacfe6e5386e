import { isTransientRuntimeKey, getRuntimeKey, needsStreamedFetch } from '../../runtime/endpoint'
import { isDesktopShell } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { ensureRealtimeAuthToken } from '../../runtime/url-token'
import { getRuntimeUrls } from '../../runtime/urls'
import { type AppEvent, readAppEvent } from './app-events'
import { awaitStreamConnectGate } from './stream-gate'

export type { AppEvent } from './app-events'

const path = '/api/morvalen/events'
/** The server gives a sign of life every 15 s. */
const longestSilence = 40_000
const firstDelay = 1_000
const longestDelay = 8_000

const subscribers = new Set<(event: AppEvent) => void>()

/** The stream that runs or waits for its next attempt. */
let running: AbortController | null = null
/** Attempts since the server last said that the stream stands. */
let retries = 0

/** Follows the server's own notices; the stream runs while anybody does. Answers how to stop. */
export function subscribeAppEvents(listener: (event: AppEvent) => void): () => void {
  subscribers.add(listener)
  startAppEventStream()
  return () => {
    subscribers.delete(listener)
    if (subscribers.size === 0) stopStream()
  }
}

export function startAppEventStream(): void {
  if (typeof window === 'undefined' || subscribers.size === 0 || running || isTransientRuntimeKey(getRuntimeKey())) return
  running = new AbortController()
  void keepReading(running.signal)
}

function stopStream(): void {
  running?.abort()
  running = null
  retries = 0
}

registerRuntimeReset('afterwards', () => {
  stopStream()
  startAppEventStream()
})

async function keepReading(stopped: AbortSignal): Promise<void> {
  while (!stopped.aborted) {
    await awaitStreamConnectGate(stopped)
    if (stopped.aborted) return
    await readOnce(stopped).catch(() => {})
    if (stopped.aborted) return
    await pause(Math.min(firstDelay * 2 ** Math.min(retries, 10), longestDelay), stopped)
    retries += 1
  }
}

/** Ends early when there is a new reason for hope. */
function pause(delay: number, stopped: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const over = new AbortController()
    const end = () => {
      clearTimeout(timer)
      over.abort()
      resolve()
    }
    const timer = setTimeout(end, delay)
    stopped.addEventListener('abort', end, { signal: over.signal })
    window.addEventListener('online', end, { signal: over.signal })
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'visible') end()
    }, { signal: over.signal })
  })
}

/** Reads until the connection ends or falls silent. */
async function readOnce(stopped: AbortSignal): Promise<void> {
  const attempt = new AbortController()
  const giveUp = () => attempt.abort()
  let silence = setTimeout(giveUp, longestSilence)
  const noteActivity = () => {
    clearTimeout(silence)
    silence = setTimeout(giveUp, longestSilence)
  }
  stopped.addEventListener('abort', giveUp)
  try {
    const read = needsStreamedFetch() || typeof EventSource === 'undefined' ? readAppEventStream : readEventSource
    await read(canDriveBrowser(), attempt.signal, noteActivity)
  } finally {
    clearTimeout(silence)
    stopped.removeEventListener('abort', giveUp)
  }
}

function queryFor(drivesBrowser: boolean): { browser?: string } {
  return drivesBrowser ? { browser: '1' } : {}
}

async function readEventSource(drivesBrowser: boolean, signal: AbortSignal, noteActivity: () => void): Promise<void> {
  const dispatch = createDispatcher()
  await ensureRealtimeAuthToken()
  if (signal.aborted) return
  const source = new EventSource(getRuntimeUrls().sse(path, queryFor(drivesBrowser)), { withCredentials: true })
  await new Promise<void>((resolve) => {
    const end = () => {
      source.onopen = source.onmessage = source.onerror = null
      source.close()
      resolve()
    }
    source.onopen = noteActivity
    source.onerror = end
    source.onmessage = ({ data }) => {
      noteActivity()
      dispatch(String(data))
    }
    signal.addEventListener('abort', end, { once: true })
  })
}

/** For servers that the browser's own event source can't reach. Rejects when the stream can't be had. */
export async function readAppEventStream(drivesBrowser: boolean, signal: AbortSignal, noteActivity = () => {}): Promise<void> {
  const dispatch = createDispatcher()
  const response = await runtimeFetch(path, { query: queryFor(drivesBrowser), headers: { Accept: 'text/event-stream' }, signal })
  if (!response.ok || !response.body) {
    await response.body?.cancel()
    throw new Error(`Morvalen events returned ${response.status}`)
  }
  noteActivity()
  const reader = response.body.pipeThrough(new TextDecoderStream() as ReadableWritablePair<string, Uint8Array>).getReader()
  const parser = createLineParser(dispatch)
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      noteActivity()
      parser(chunk.value)
    }
  } finally {
    if (!signal.aborted) await reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}

/** Takes a stream of server-sent events apart, wherever its pieces are cut. */
export function createLineParser(onEvent: (data: string) => void): (chunk: string) => void {
  let rest = ''
  let data: string[] = []
  return (chunk) => {
    const lines = (rest + chunk).split('\n')
    rest = lines.pop()!
    for (const sent of lines) {
      const line = sent.replace(/\r$/, '')
      if (line === '' && data.length > 0) {
        onEvent(data.join('\n'))
        data = []
      } else if (line === 'data') data.push('')
      else if (line.startsWith('data:')) data.push(line.slice(line[5] === ' ' ? 6 : 5))
    }
  }
}

/** What comes from a server that the window has left goes to nobody. */
function createDispatcher(): (data: string) => void {
  const runtime = captureRuntime()
  return (data) => {
    if (!runtime.isCurrent()) return
    try {
      dispatchAppEvent(JSON.parse(data))
    } catch {
      console.warn('[app-events] An event of the server could not be read.')
    }
  }
}

export function dispatchAppEvent(sent: unknown): void {
  const event = readAppEvent(sent)
  if (!event) return
  if (event.type === 'event-stream-ready') retries = 0
  for (const subscriber of [...subscribers]) {
    try {
      subscriber(event)
    } catch (error) {
      console.error(`A subscriber of ${event.type} failed:`, error)
    }
  }
}

/** Whether the agent's web tool can work in this window: the desktop shell shows pages that scripts may drive. */
export function canDriveBrowser(): boolean {
  return isDesktopShell() && typeof document !== 'undefined' && 'getWebContentsId' in document.createElement('webview')
}
