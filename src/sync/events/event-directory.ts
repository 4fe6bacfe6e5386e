import { normalizePath } from '../../lib/paths'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { ChildStoreState } from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { sortedSearch } from '../messages/message-order'
import { neighbour } from '../neighbours'

/** Forms that belong to no session are filed under this id, and their events name no folder. */
export const globalFormSessionId = 'global'

/** Events about the whole server come for this folder. */
const globalDirectory = 'global'

export function isRealDirectory(directory: string): boolean {
  return directory !== '' && directory !== globalDirectory
}

export function eventSessionId(event: OpenCodeEvent): string | undefined {
  switch (event.type) {
    case 'session.created':
      return event.properties.info.id
    case 'message.updated':
      return event.properties.info.sessionID
    case 'form.created':
      return event.properties.form.sessionID
    default:
      return (event.properties as { sessionID?: string }).sessionID
  }
}

function isSessionKnown(state: ChildStoreState, sessionID: string): boolean {
  return sessionID in state.message || sessionID in state.session_status || sortedSearch(state.session, sessionID).found
}

/**
 * Remembers in which folder each session works: the stream does not always know, and a session that has moved is still
 * held by the store of its former folder.
 */
export class SessionDirectories {
  readonly #registry: ChildStoreRegistry
  readonly #directories = new Map<string, string>()

  constructor(registry: ChildStoreRegistry) {
    this.#registry = registry
  }

  set(sessionID: string, directory: string): void {
    if (this.#directories.get(sessionID) !== directory) this.#directories.set(sessionID, directory)
  }

  forget(sessionID: string): void {
    this.#directories.delete(sessionID)
  }

  clear(): void {
    this.#directories.clear()
  }

  /** The folder that the event belongs to; the one it came for when nothing better is known. */
  resolve(directory: string, event: OpenCodeEvent): string {
    const sessionID = eventSessionId(event)
    if (!sessionID || sessionID === globalFormSessionId) return normalizePath(directory)
    const known = this.#directories.get(sessionID)
    // Almost every event of an answer that streams ends here.
    if (known === directory && this.#registry.children.has(directory)) return directory

    const told = normalizePath(directory)
    const state = isRealDirectory(told) ? this.#registry.getState(told) : undefined
    const next = event.type === 'session.patched' ? normalizePath(event.properties.patch.directory) : ''
    const found = this.#findHome(sessionID, told, next) ?? (state ? told : this.#find(sessionID, known))
    if (found) {
      this.set(sessionID, found)
      return found
    }
    if (event.type === 'session.created') return normalizePath(event.properties.info.directory) || told
    const [only, ...others] = this.#registry.children.keys()
    return !isRealDirectory(told) && only && others.length === 0 ? only : told
  }

  /**
   * The folder whose store holds the session as its own. Others may hold it by mistake: one that is opened by its address
   * is looked for in the folder on screen first, and messages stay behind. `next`: where it moves to. That folder may have listed it
   * by now, and the former one is yet to hear of it.
   */
  #findHome(sessionID: string, told: string, next: string): string | undefined {
    const homes = [...this.#registry.children].flatMap(([directory, store]) => {
      const { session } = store.getState()
      const { found, index } = sortedSearch(session, sessionID)
      return found && normalizePath(session[index]!.directory) === directory ? directory : []
    })
    return (next && homes.find((home) => home !== next)) || homes.find((home) => home === told) || homes[0]
  }

  #find(sessionID: string, known: string | undefined): string | undefined {
    if (known && this.#registry.children.has(known)) return known
    for (const [directory, store] of this.#registry.children) {
      if (isSessionKnown(store.getState(), sessionID)) return directory
    }
    return normalizePath(neighbour('sessionIndex')?.find(sessionID)?.directory) || undefined
  }
}
