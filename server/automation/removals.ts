import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import { type KnowledgeRemoval, knowledgeRemoval } from '../../src/contract/project-context'
import { summarizeMarkdown } from '../../src/lib/markdown-summary'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'

/** In milliseconds. What nobody has heard of is kept longer: agents also work while everybody is on holiday. */
const timeToRegret = 7 * 24 * 60 * 60_000
const mostKept = 500

const storedRemovals = z.array(knowledgeRemoval.extend({ at: z.number(), isSeen: z.boolean(), content: z.unknown() }))

/** What agents have deleted. Nobody was asked, so the user hears of it, and can have it back. */
export class Removals {
  readonly #open: () => Promise<JsonFile<z.output<typeof storedRemovals>>>
  readonly #waysBack = new Map<string, (content: never) => Promise<unknown>>()

  constructor(private readonly services: Pick<Services, 'environment' | 'notices'>) {
    const path = join(services.environment.dataDirectory, 'knowledge-removals.json')
    this.#open = openWhenAsked(() => JsonFile.open(path, [], storedRemovals.parse))
  }

  /** `bringBack` gets what was kept, perhaps by an earlier server. Answers what keeps it, and tells the windows. */
  enter<Content>(kind: KnowledgeRemoval['kind'], bringBack: (content: Content) => Promise<unknown>) {
    this.#waysBack.set(kind, bringBack)
    return async (text: string, content: Content): Promise<void> => {
      const removal = { id: randomUUID(), kind, title: summarizeMarkdown(text.trim().split('\n')[0]!) }
      const now = Date.now()
      await (
        await this.#open()
      ).change((kept) => {
        const recent = kept.filter(({ at, isSeen }) => !isSeen || now - at < timeToRegret).slice(1 - mostKept)
        return [...recent, { ...removal, at: now, isSeen: false, content }]
      })
      this.services.notices.publish('morvalen:knowledge-removed', removal)
    }
  }

  /** Of which no user has heard yet. */
  async listUnseen(): Promise<KnowledgeRemoval[]> {
    const { value } = await this.#open()
    return value.filter(({ isSeen }) => !isSeen).map(({ id, kind, title }) => ({ id, kind, title }))
  }

  async noteSeen(ids: readonly string[]): Promise<void> {
    await (await this.#open()).change((kept) => kept.map((one) => (ids.includes(one.id) ? { ...one, isSeen: true } : one)))
  }

  /** Where another window has done so already, nothing changes. */
  async undo(id: string): Promise<void> {
    const removal = (await this.#open()).value.find((one) => one.id === id)
    if (!removal) throw new HttpFailure(404, 'It is too late for that.')
    await this.#waysBack.get(removal.kind)!(removal.content as never)
    await this.noteSeen([id])
  }
}

/** At its former place, as far as that is still there. */
export function putBack<Entry extends { id: string }>(entries: readonly Entry[], entry: Entry, place: number): Entry[] {
  return entries.some(({ id }) => id === entry.id) ? [...entries] : entries.toSpliced(place, 0, entry)
}
