import { useState } from 'react'

type Reading<Value> = {
  /** What would be shown; null: nothing yet. */
  value: Value | null
  /** Another one for something else, but not for the same with new commits. */
  name: string | null
  /** Another one whenever somebody chooses what to read. */
  choice: unknown
}

/**
 * What is being read stays while it is in sight, with the comment on it, though an agent commits, or switches to a branch that has
 * something else.
 */
export function useReadOn<Value>({ value, name, choice }: Reading<Value>, isInSight: boolean): Value | null {
  const [read, setRead] = useState({ value, name, choice })
  if (isInSight && read.value !== null && read.name !== name && read.choice === choice) return read.value
  if (read.value !== value || read.name !== name || read.choice !== choice) setRead({ value, name, choice })
  return value
}
