import { useCallback, useEffect, useState } from 'react'
import { explainFailure } from '../sessions/describe-failure'

type Reading<Value> = { value: Value | null; failure: string | null; /** What is there may be outdated. */ isReading: boolean }

/** Reads something of the server when a view opens. `again` reads it anew, and what was there stays until then. */
export function useRead<Value>(read: (signal: AbortSignal) => Promise<Value>): Reading<Value> & { again(): void } {
  const [reading, setReading] = useState<Reading<Value>>({ value: null, failure: null, isReading: true })
  const [count, setCount] = useState(0)
  useEffect(() => {
    const stop = new AbortController()
    read(stop.signal).then(
      (value) => !stop.signal.aborted && setReading({ value, failure: null, isReading: false }),
      (error: unknown) => !stop.signal.aborted && setReading({ value: null, failure: explainFailure(error), isReading: false }),
    )
    return () => stop.abort()
  }, [read, count])
  const again = useCallback(() => {
    setReading((before) => ({ ...before, isReading: true }))
    setCount((before) => before + 1)
  }, [])
  return { ...reading, again }
}
