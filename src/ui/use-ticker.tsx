import { createContext, useContext, useEffect, useState, type ReactNode } from 'react'
import { subscribeTicker, tickerCount, type TickerRate } from './ticker'

const PausedContext = createContext(false)

/** While paused, everything below that follows the ticker stands still: a closed panel needn't count. */
export function TickerPauseScope({ paused, children }: { paused: boolean; children: ReactNode }) {
  const isPausedAbove = useContext(PausedContext)
  return <PausedContext value={paused || isPausedAbove}>{children}</PausedContext>
}

/** What `read` makes of each tick; a view draws again only when that has changed. */
function useTicker<Value>(
  enabled: boolean,
  rate: TickerRate,
  initial: () => Value,
  read: (now: number, count: number, last: Value) => Value,
): Value {
  const isPaused = useContext(PausedContext)
  const [value, setValue] = useState(initial)
  useEffect(() => {
    if (!enabled || isPaused) return undefined
    return subscribeTicker({ rate, notify: (now, count) => setValue((last) => read(now, count, last)) })
  }, [enabled, isPaused, rate, read])
  return value
}

const readCount = (_: number, count: number) => count
const readTime = (now: number) => now
const readMinute = (now: number, _: number, last: number) => (Math.floor(now / 60_000) === Math.floor(last / 60_000) ? last : now)
const readDay = (now: number) => new Date(now).toDateString()

export function useTickerCount(enabled: boolean, rate: TickerRate): number {
  return useTicker(enabled, rate, () => tickerCount(rate), readCount)
}

/** The time in milliseconds, once a second. */
export function useSecondTick(enabled: boolean): number {
  return useTicker(enabled, 'second', Date.now, readTime)
}

/** The time in milliseconds, once a minute: enough for "5 min ago". */
export function useMinuteClock(): number {
  return useTicker(true, 'second', Date.now, readMinute)
}

/** For views that name a day as seen from today. Many may ask: they draw again only at midnight. */
export function useToday(): string {
  return useTicker(true, 'second', () => readDay(Date.now()), readDay)
}

/** Goes round from 0 to `count` - 1, a step a beat. */
export function useTickerFrame(enabled: boolean, count: number): number {
  return useTickerCount(enabled, 'beat') % count
}
