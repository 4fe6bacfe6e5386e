const listeners = new Set<() => void>()

/** For whoever finds that the window's server doesn't answer: another way to it may. */
export function reportRouteTrouble(): void {
  for (const listener of [...listeners]) listener()
}

export function onRouteTrouble(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
