import { useState } from 'react'

/** What a dialog showed last, for the moment in which it fades out with nothing left to show. */
export function useLastShown<Value>(value: Value | null): Value | null {
  const [last, setLast] = useState(value)
  if (value !== null && value !== last) setLast(value)
  return value ?? last
}
