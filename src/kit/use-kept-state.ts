import { useEffect, useState } from 'react'
import { getRuntimeKey } from '../runtime/endpoint'

const kept = new Map<string, unknown>()

/**
 * Like `useState`, but there again when the view comes back: panels are made anew whenever the window has turned to another project.
 * `name` tells it from all others, and stays the same.
 */
export function useKeptState<Value>(name: string, first: Value) {
  const [key] = useState(() => `${getRuntimeKey()} ${name}`)
  const state = useState(() => (kept.has(key) ? (kept.get(key) as Value) : first))
  const [value] = state
  useEffect(() => void kept.set(key, value), [key, value])
  return state
}
