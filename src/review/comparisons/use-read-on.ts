import { useState } from 'react'

type Reading<Value> = {
  /** What would be shown; null: nothing yet. */
  value: Value | null
  branch: string | null
  /** Another one whenever somebody chooses what to read. */
  choice: unknown
}

/** What is being read stays while it is in sight, with the comment on it, though an agent switches to a branch that has something else. */
export function useReadOn<Value>({ value, branch, choice }: Reading<Value>, isInSight: boolean): Value | null {
  const [read, setRead] = useState({ value, branch, choice })
  const isLeft = read.branch !== null && read.branch !== branch
  if (isLeft && isInSight && read.value !== null && read.choice === choice) return read.value
  if (read.value !== value || read.branch !== branch || read.choice !== choice) setRead({ value, branch, choice })
  return value
}
