import { startWorker } from '../start-worker'
import type { HighlightAnswer, HighlightRequest, HighlightWorkerMessage } from './highlight-protocol'
// oxlint-disable-next-line import/default -- the build makes the address of the worker's script the default export
import scriptAddress from './highlight-worker?worker&url'

// The page's end of the highlighting worker: it numbers requests, waits for their answers and replaces a worker that hangs.

/** Long enough to load the highlighter over a slow line with the first request, in ms. */
const timeout = 15_000

export type HighlightOutcome = { status: 'ok'; answer: HighlightAnswer } | { status: 'timeout' } | { status: 'failed' }

type WithoutId<Request> = Request extends { id: number } ? Omit<Request, 'id'> : never
export type NewHighlightRequest = WithoutId<HighlightRequest>

type Pending = { request: HighlightRequest; resolve: (outcome: HighlightOutcome) => void }

let lastId = 0
/** What the current worker owes, by request number. It answers them in this order. */
const pending = new Map<number, Pending>()
/** Runs for the request whose turn it is. Those behind it are not to blame for its time. */
let timer: ReturnType<typeof setTimeout> | undefined
let current: Promise<Worker | null> | null = null
/** The themes that the current worker knows, by name. */
const themesSent = new Set<string>()

export function isThemeSent(themeName: string): boolean {
  return themesSent.has(themeName)
}

/** The number of the request, and what comes of it. */
export function askHighlightWorker(request: NewHighlightRequest): { id: number; outcome: Promise<HighlightOutcome> } {
  const id = (lastId += 1)
  return { id, outcome: new Promise((resolve) => send({ ...request, id }, resolve)) }
}

function send(request: HighlightRequest, resolve: Pending['resolve']): void {
  const recipient = (current ??= startHighlightWorker())
  pending.set(request.id, { request, resolve })
  if (pending.size === 1) startTimer()
  void recipient.then((worker) => {
    // A worker that was replaced while it started: its requests have gone to the next one.
    if (recipient !== current) return
    if (worker) worker.postMessage(request)
    else failAll()
  })
}

function receive(answer: HighlightAnswer): void {
  const waiting = pending.get(answer.id)
  if (!waiting) return
  pending.delete(answer.id)
  startTimer()
  const { request } = waiting
  if (request.type === 'highlightTokens' && answer.type === 'highlightTokens') themesSent.add(request.themeName)
  waiting.resolve({ status: 'ok', answer })
}

function startTimer(): void {
  clearTimeout(timer)
  if (pending.size > 0) timer = setTimeout(giveUp, timeout)
}

/** The first request hangs, and all behind it wait: they go on with a new worker. */
function giveUp(): void {
  console.warn(`A highlight request had no answer after ${timeout} ms; its worker is terminated.`)
  const [hanging, ...others] = takePending()
  stopWorker()
  hanging?.resolve({ status: 'timeout' })
  for (const { request, resolve } of others) {
    // Only the old worker knew this theme.
    if (request.type === 'highlightTokens' && !request.theme) resolve({ status: 'failed' })
    else send(request, resolve)
  }
}

/** Without a worker that runs nothing is ever answered. The next request tries a new one. */
function failAll(): void {
  stopWorker()
  for (const { resolve } of takePending()) resolve({ status: 'failed' })
}

function takePending(): Pending[] {
  const taken = [...pending.values()]
  pending.clear()
  clearTimeout(timer)
  return taken
}

function stopWorker(): void {
  const stopped = current
  current = null
  themesSent.clear()
  void stopped?.then((worker) => {
    if (!worker) return
    worker.onmessage = worker.onmessageerror = worker.onerror = null
    worker.terminate()
  })
}

// ---- starting

async function startHighlightWorker(): Promise<Worker | null> {
  if (typeof window === 'undefined' || typeof Worker === 'undefined') return null
  try {
    const worker = await startWorker(scriptAddress, 'highlighting')
    worker.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => receive(data)
    worker.onmessageerror = worker.onerror = failAll
    worker.postMessage({ type: 'init' } satisfies HighlightWorkerMessage)
    return worker
  } catch (error) {
    console.error('Creating the highlighting worker failed.', error)
    return null
  }
}
