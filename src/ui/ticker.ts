import { betweenKeys } from './typing'

// The one clock of the window for everything that counts or blinks. It runs only while somebody listens, and no faster
// than its listeners need.

const beat = 250
const beatsPerSecond = 4

export type TickerRate = 'beat' | 'second'

type Subscriber = { rate: TickerRate; notify: (now: number, count: number) => void }

const subscribers = new Set<Subscriber>()
let beats = 0
let running: { period: number; timer: ReturnType<typeof setInterval> } | null = null

/** How many beats or seconds have passed since the ticker started. */
export function tickerCount(rate: TickerRate): number {
  return rate === 'beat' ? beats : Math.floor(beats / beatsPerSecond)
}

/** Notifies at once and from then on at the subscriber's rate, until the answered function is called. */
export function subscribeTicker(subscriber: Subscriber): () => void {
  subscribers.add(subscriber)
  subscriber.notify(Date.now(), tickerCount(subscriber.rate))
  adjustInterval()
  return () => {
    subscribers.delete(subscriber)
    adjustInterval()
  }
}

function tick(): void {
  beats = running?.period === beat ? beats + 1 : (tickerCount('second') + 1) * beatsPerSecond
  const now = Date.now()
  const hasSecondPassed = beats % beatsPerSecond === 0
  for (const { rate, notify } of subscribers) {
    if (rate === 'beat' || hasSecondPassed) notify(now, tickerCount(rate))
  }
}

function adjustInterval(): void {
  if (typeof window === 'undefined') return
  const needsBeats = [...subscribers].some(({ rate }) => rate === 'beat')
  const period = subscribers.size === 0 ? null : needsBeats ? beat : beat * beatsPerSecond
  if (subscribers.size === 0) beats = 0
  if (period === (running?.period ?? null)) return
  if (running) clearInterval(running.timer)
  running = period === null ? null : { period, timer: setInterval(() => betweenKeys(tick), period) }
}
