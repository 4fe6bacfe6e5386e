// What went between this window and its server, for reports about a fault. Nothing here may delay a request.

export type OpenRequest = { runtimeKey: string; method: string; address: string; since: number }

/** `status`: 0 when no answer came. `times`: how often the same happened; the rest tells of the last time. */
export type RequestTrouble = OpenRequest & { status: number; duration: number; times: number }

const slow = 3_000
const mostTroubles = 50
/** Streams stay open, and some calls are answered only when there is news. */
const waitsOnPurpose = /^\/api\/(event|experimental\/session\/[^/]+\/log)\b|[?&]wait=/

export const requestLog = {
  open: new Set<OpenRequest>(),
  started: 0,
  peak: 0,
  /** Failed or slow ones, the latest last. */
  troubles: [] as readonly RequestTrouble[],
}

/** Answers what to call with the status of the answer: 0 for none, null when it was called off. */
export function logRequest(sent: Omit<OpenRequest, 'since'>): (status: number | null) => void {
  if (waitsOnPurpose.test(sent.address)) return () => {}
  const request = { ...sent, since: Date.now() }
  const { open } = requestLog
  open.add(request)
  requestLog.started += 1
  requestLog.peak = Math.max(requestLog.peak, open.size)
  return (status) => {
    open.delete(request)
    const duration = Date.now() - request.since
    if (status !== null && (status === 0 || status >= 400 || duration >= slow)) noteTrouble({ ...request, status, duration, times: 1 })
  }
}

function noteTrouble(trouble: RequestTrouble): void {
  const keyOf = ({ runtimeKey, method, address, status }: RequestTrouble) => [runtimeKey, method, address, status].join(' ')
  const isSame = (other: RequestTrouble) => keyOf(other) === keyOf(trouble)
  const before = requestLog.troubles.find(isSame)
  const others = requestLog.troubles.filter((other) => other !== before)
  requestLog.troubles = [...others, { ...trouble, times: (before?.times ?? 0) + 1 }].slice(-mostTroubles)
}
