/** The elements of one rendered text, taken out of the page while nobody sees it. */
export type MarkdownDomCacheEntry = MarkdownDomCacheKey & { fragment: DocumentFragment }

export type MarkdownDomCacheKey = {
  /** The session, and which cache it is. */
  scope: string
  id: string
  /** Language and folder decide how the text was decorated. */
  locale: string
  directory: string
}

type Options = { maxSessions: number; maxEntriesPerSession: number }

/** Keeps the elements of texts that were scrolled away, those of the sessions seen last. */
export class MarkdownDomCache {
  readonly maxSessions: number
  readonly maxEntriesPerSession: number
  /** In both maps the one used longest ago comes first. */
  private readonly sessions = new Map<string, Map<string, MarkdownDomCacheEntry>>()

  constructor({ maxSessions, maxEntriesPerSession }: Options) {
    this.maxSessions = Math.max(1, maxSessions)
    this.maxEntriesPerSession = Math.max(1, maxEntriesPerSession)
  }

  get stats(): { sessions: number; entries: number } {
    const entries = [...this.sessions.values()].reduce((sum, session) => sum + session.size, 0)
    return { sessions: this.sessions.size, entries }
  }

  store(entry: MarkdownDomCacheEntry): void {
    const session = this.useSession(entry.scope) ?? new Map<string, MarkdownDomCacheEntry>()
    this.sessions.set(entry.scope, session)
    session.delete(entry.id)
    session.set(entry.id, entry)
    dropOldest(session, this.maxEntriesPerSession)
    dropOldest(this.sessions, this.maxSessions)
  }

  /** The elements go back into the page, so they leave the cache. */
  take({ scope, id, locale, directory }: MarkdownDomCacheKey): DocumentFragment | null {
    const session = this.useSession(scope)
    const entry = session?.get(id)
    if (!session || !entry || entry.locale !== locale || entry.directory !== directory) return null
    session.delete(id)
    if (session.size === 0) this.sessions.delete(scope)
    return entry.fragment
  }

  clear(): void {
    this.sessions.clear()
  }

  private useSession(scope: string): Map<string, MarkdownDomCacheEntry> | undefined {
    const session = this.sessions.get(scope)
    if (!session) return undefined
    this.sessions.delete(scope)
    this.sessions.set(scope, session)
    return session
  }
}

function dropOldest(map: Map<string, unknown>, most: number): void {
  for (const key of map.keys()) {
    if (map.size <= most) return
    map.delete(key)
  }
}

export const markdownDomCache = new MarkdownDomCache({ maxSessions: 6, maxEntriesPerSession: 150 })

/** Of texts longer than this only few fit into memory, in characters. */
export const longestCachedText = 100_000
