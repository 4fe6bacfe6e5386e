import { randomUUID } from 'node:crypto'
import type { KnowledgeRemoval } from '../../src/contract/project-context'
import { summarizeMarkdown } from '../../src/lib/markdown-summary'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'

/** Longer than windows offer it. */
const timeToRegret = 10 * 60_000

/** What agents have deleted. Nobody was asked, so the user hears of it, and can have it back. */
export class Removals {
  readonly #waysBack = new Map<string, () => Promise<unknown>>()

  constructor(private readonly services: Pick<Services, 'notices'>) {}

  tell({ kind, text }: { kind: KnowledgeRemoval['kind']; text: string }, bringBack: () => Promise<unknown>): void {
    const id = randomUUID()
    this.#waysBack.set(id, bringBack)
    setTimeout(() => this.#waysBack.delete(id), timeToRegret).unref()
    const title = summarizeMarkdown(text.trim().split('\n')[0]!)
    this.services.notices.publish('morvalen:knowledge-removed', { id, kind, title })
  }

  /** Where another window has done so already, nothing changes. */
  async undo(id: string): Promise<void> {
    const bringBack = this.#waysBack.get(id)
    if (!bringBack) throw new HttpFailure(404, 'It is too late for that.')
    await bringBack()
  }
}

/** At its former place, as far as that is still there. */
export function putBack<Entry extends { id: string }>(entries: readonly Entry[], entry: Entry, place: number): Entry[] {
  return entries.some(({ id }) => id === entry.id) ? [...entries] : entries.toSpliced(place, 0, entry)
}
