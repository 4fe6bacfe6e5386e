/*
 * Stores the agent's memory in one JSON file, as a list of entries for each project and one for
 * all projects. Every change goes through one private method, which replaces the list of a place,
 * publishes a notice and returns the new list. Agents and users come in by different methods: an
 * agent's text is checked for orders, and it must show the current version before it replaces or
 * removes what the user wrote. Versions are computed from title and body when entries are handed
 * out. What an agent removes is passed on with its position, so that it can be put back.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import {
  allMemorySchema,
  type AllMemory,
  type MemoryEntry,
  type MemoryScope,
  type memoryChangeSchema,
  type memoryTextSchema,
  type newMemorySchema,
} from '../../../src/contract/agent-memory'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { JsonFile, openWhenAsked } from '../../storage/json-file'
import { putBack, type Removals } from '../removals'
import { findHindrance, versionOf } from '../text-version'
import { readsLikeOrders } from './suspicious-text'

/**
 * The version is left out because it is derived from title and body; stored, it could disagree
 * with them.
 */
const storedEntry = allMemorySchema.shape.global.element.omit({ version: true })
type StoredEntry = z.output<typeof storedEntry>
/** By project id; the empty one stands for all projects. */
const storedMemory = z.record(z.string(), z.array(storedEntry))

/** Where the entries lie that hold for every project, or for one. */
export type MemoryPlace = { scope: 'global' } | { scope: 'project'; projectId: string }

type NewEntry = z.output<typeof memoryTextSchema> & Pick<MemoryEntry, 'type' | 'sessionId'>

/** The agent keeps what it will need again, not everything it sees. */
const mostEntries = 200

/** What the agent keeps in mind from one session to the next. */
export class MemoryBook {
  readonly #open: () => Promise<JsonFile<z.output<typeof storedMemory>>>
  /**
   * Takes a title and what is needed for the way back, and records a removal.
   */
  readonly #keep

  constructor(
    private readonly services: Pick<Services, 'environment' | 'notices'>,
    removals: Removals,
  ) {
    // Runs only when a removal is undone, by which time #open is set. If an entry with this id is
    // there again, putBack leaves the entries as they are.
    this.#keep = removals.enter('memory', ({ place, entry, index }: { place: MemoryPlace; entry: StoredEntry; index: number }) => {
      return this.#change(place, (held) => putBack(held, entry, index))
    })
    const path = join(services.environment.dataDirectory, 'agent-memory.json')
    this.#open = openWhenAsked(() => JsonFile.open(path, {}, storedMemory.parse))
  }

  async list(place: MemoryPlace): Promise<MemoryEntry[]> {
    return ((await this.#open()).value[keyOf(place)] ?? []).map(withVersion)
  }

  /**
   * The two places are settled separately, so that one that cannot be read does not hide the
   * other: it comes back empty, with its own failure mark.
   */
  async listAll(projectId: string | null): Promise<AllMemory> {
    const [global, project] = await Promise.allSettled([
      this.list({ scope: 'global' }),
      projectId ? this.list({ scope: 'project', projectId }) : [],
    ])
    return {
      global: global.status === 'fulfilled' ? global.value : [],
      project: project.status === 'fulfilled' ? project.value : [],
      ...(global.status === 'rejected' && { globalFailed: true }),
      ...(project.status === 'rejected' && { projectFailed: true }),
    }
  }

  /**
   * `update` must not alter the list it gets. Returning that same list means no change, and the
   * stored object is then passed back as it is. The notice goes out in that case too.
   */
  async #change(place: MemoryPlace, update: (entries: StoredEntry[]) => StoredEntry[]): Promise<StoredEntry[]> {
    const file = await this.#open()
    await file.change((all) => {
      const entries = all[keyOf(place)] ?? []
      const changed = update(entries)
      return changed === entries ? all : { ...all, [keyOf(place)]: changed }
    })
    this.services.notices.publish('morvalen:agent-memory-changed', place)
    return file.value[keyOf(place)] ?? []
  }

  /** What the agent writes. An entry with the same title is about the same thing, so it takes the new text. */
  async write(place: MemoryPlace, entry: NewEntry, { id, version }: { id?: string; version?: string } = {}): Promise<MemoryEntry> {
    const now = Date.now()
    const { body, type, sessionId } = entry
    // Each entry is told as one point of a list, which its title must not end.
    const title = entry.title.replace(/\s+/g, ' ')
    // Judged anew at each write, over title and body together, so a harmless rewrite by the agent
    // carries no flag.
    const text = { title, body, type, updatedAt: now, ...(readsLikeOrders(`${title}\n${body}`) && { flagged: true as const }) }
    // Set within the update, since only there is it known whether an entry is replaced or added.
    let written = ''
    const entries = await this.#change(place, (held) => {
      // A given id decides alone. Without one the title does, so "tabs" replaces "Tabs".
      const former = held.find((one) => (id ? one.id === id : isSameTitle(one.title, title)))
      if (id && !former) throw new HttpFailure(404, 'There is no such entry.')
      // Checked inside the update, against the entries that are about to be replaced.
      if (former) refuseUnread(former, version, 'To replace it, save again')
      // Only additions are limited: with 200 entries held, a new title is refused while a
      // replacement still goes through.
      if (!former && held.length >= mostEntries)
        throw new HttpFailure(409, `There are ${mostEntries} entries already. Remove what is no longer needed.`, {
          code: 'memory-full',
          count: mostEntries,
        })
      written = former?.id ?? randomUUID()
      // The former isByUser is not carried over, so after this the entry counts as the agent's and
      // needs no version for the next change.
      const next: StoredEntry = { id: written, createdAt: former?.createdAt ?? now, ...text, ...(sessionId && { sessionId }) }
      // A replaced entry keeps its position; a new one goes to the front.
      return former ? held.map((one) => (one === former ? next : one)) : [next, ...held]
    })
    return withVersion(entries.find((one) => one.id === written)!)
  }

  /**
   * The id comes with the request. If it is held already, the list stays as it is and the held
   * entry is answered, so repeating a request adds nothing. The user's own text is not checked for
   * orders.
   */
  async create(place: MemoryPlace, { id, title, body, type }: z.output<typeof newMemorySchema>): Promise<MemoryEntry> {
    const now = Date.now()
    const entry: StoredEntry = { id, title, body, type, createdAt: now, updatedAt: now, isByUser: true }
    const entries = await this.#change(place, (held) => (held.some((one) => one.id === id) ? held : [entry, ...held]))
    return withVersion(entries.find((one) => one.id === id)!)
  }

  /** What the user writes, whose word nobody doubts. */
  async edit(
    place: MemoryPlace,
    id: string,
    { title, body, version, isRepeated, writer, isAllowed }: z.output<typeof memoryChangeSchema>,
  ): Promise<MemoryEntry> {
    const entries = await this.#change(place, (held) => {
      const former = held.find((entry) => entry.id === id)
      if (!former) throw new HttpFailure(404, 'This entry is gone.', { code: 'gone' })
      const entry = withVersion(former)
      // The key joins place and id, so that equal ids in two places are not taken for one entry.
      const hindrance = findHindrance(`${keyOf(place)} ${id}`, {
        held: entry.version,
        next: versionOf(title, body),
        known: version,
        isRepeated,
        writer,
      })
      if (hindrance) throw new HttpFailure(409, 'This entry has changed meanwhile.', { ...hindrance, entry })
      // Splits off the flag; `trusted` is the same entry without it.
      const { flagged, ...trusted } = former
      // New wording makes the entry the user's and drops the flag, whether or not isAllowed was
      // sent.
      if (former.title !== title || former.body !== body)
        return held.map((one) => (one === former ? { ...trusted, title, body, isByUser: true as const, updatedAt: Date.now() } : one))
      // With the text unchanged, only an explicit permission lifts the flag; author and time stay
      // as they were.
      return flagged && isAllowed ? held.map((one) => (one === former ? trusted : one)) : held
    })
    return withVersion(entries.find((entry) => entry.id === id)!)
  }

  /**
   * For the user's own removals: no version is asked for and nothing is recorded for an undo.
   * False means that there was no such entry.
   */
  async remove(place: MemoryPlace, id: string): Promise<boolean> {
    let isThere = false
    await this.#change(place, (held) => {
      isThere = held.some((entry) => entry.id === id)
      return isThere ? held.filter((entry) => entry.id !== id) : held
    })
    return isThere
  }

  async removeForAgent(place: MemoryPlace, id: string, version: string | undefined): Promise<boolean> {
    let removed: { entry: StoredEntry; place: number } | undefined
    await this.#change(place, (held) => {
      const entry = held.find((one) => one.id === id)
      if (!entry) return held
      refuseUnread(entry, version, 'To remove it, ask again')
      // The position is taken before the filter: removing B from A, B, C keeps 1, and an undo puts
      // B between A and C again.
      removed = { entry, place: held.indexOf(entry) }
      return held.filter((one) => one !== entry)
    })
    if (!removed) return false
    const { entry, place: index } = removed
    await this.#keep(entry.title, { place, entry, index })
    return true
  }
}

/** What the user has written an agent has to know before it goes. */
function refuseUnread(entry: StoredEntry, version: string | undefined, advice: string): void {
  const known = withVersion(entry)
  // Entries that the agent wrote itself pass without a version. For the user's, a missing version
  // is refused like an outdated one.
  if (!entry.isByUser || known.version === version) return
  // The message holds the present text and version, so having received it counts as having read
  // the entry.
  throw new HttpFailure(
    409,
    `The user has written this entry: “${known.title}: ${known.body}”. ${advice} with id "${known.id}" and version "${known.version}".`,
  )
}

export function placeOf(scope: MemoryScope, projectId: string | null | undefined): MemoryPlace {
  if (scope === 'global') return { scope }
  // An empty id is refused as well, because it would be the key of the global entries.
  if (!projectId) throw new HttpFailure(400, 'Which project?')
  return { scope, projectId }
}

const keyOf = (place: MemoryPlace) => (place.scope === 'global' ? '' : place.projectId)

/**
 * As only title and body count, lifting a flag or restoring an entry leaves its version as it was.
 */
const withVersion = (entry: StoredEntry): MemoryEntry => ({ ...entry, version: versionOf(entry.title, entry.body) })

const isSameTitle = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()
