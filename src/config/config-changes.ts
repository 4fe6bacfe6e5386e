// One store of this window changed OpenCode's configuration: the others read theirs again.

/** "credentials": the user signed in to a provider, or out. */
export type ConfigChangeScope = 'agents' | 'commands' | 'skills' | 'providers' | 'credentials' | 'all'

export type ConfigChangeNotice = {
  /** "all" stands alone. */
  scopes: readonly ConfigChangeScope[]
  /** Who tells: its own listener leaves the notice out. */
  source?: string
  timestamp: number
}

type Listener = (notice: ConfigChangeNotice) => unknown

const listeners = new Set<Listener>()

/** Tells every listener at once and waits for none. */
export function publishConfigChange(scope: ConfigChangeScope | readonly ConfigChangeScope[], { source }: { source?: string } = {}): void {
  const scopes = reduceScopes([scope].flat())
  if (scopes.length === 0) return
  const notice: ConfigChangeNotice = { scopes, source, timestamp: Date.now() }
  for (const listener of [...listeners]) {
    try {
      Promise.resolve(listener(notice)).catch((error: unknown) => console.error('[ConfigSync] Async listener failed:', error))
    } catch (error) {
      console.error('[ConfigSync] Listener threw:', error)
    }
  }
}

export function subscribeConfigChange(listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function noticeConcernsScope({ scopes }: ConfigChangeNotice, scope: ConfigChangeScope): boolean {
  return scopes.includes('all') || scopes.includes(scope)
}

/** What a reload is about: everything, unless told otherwise. */
export function normalizeConfigScopes(scopes: readonly ConfigChangeScope[] = []): ConfigChangeScope[] {
  return scopes.length === 0 ? ['all'] : reduceScopes(scopes)
}

function reduceScopes(scopes: readonly ConfigChangeScope[]): ConfigChangeScope[] {
  return scopes.includes('all') ? ['all'] : [...new Set(scopes)]
}
