/**
 * Turns a hash such as `#turn-abc` into a kind and an id and back; a null fragment is written as
 * an empty hash, other forms parse to null.
 */
export type Fragment = { kind: 'turn' | 'message'; id: string }

export function parseFragment(hash: string): Fragment | null {
  const [, kind, id] = /^#(turn|message)-(.+)$/.exec(hash) ?? []
  return id ? { kind: kind as Fragment['kind'], id } : null
}

/** Neither scrolls nor adds to the history of the window. */
export function writeFragment(fragment: Fragment | null): string {
  const hash = fragment ? `#${fragment.kind}-${fragment.id}` : ''
  if (hash !== location.hash) history.replaceState(history.state, '', location.pathname + location.search + hash)
  return hash
}
