/*
 * Tells whether a space can be left alone, by putting together its queued messages, its setup, its
 * terminals and what its agent answers. Nothing is remembered between calls, so each answer holds
 * only for its moment.
 */
import { spaceDirectory, spaceIdOfDirectory } from '../../src/contract/space-folders'
import type { Services } from '../services'
import type { SpaceBook } from './space-book'

/** What goes on in spaces that run. */
export class SpaceActivity {
  constructor(
    private readonly needs: Pick<Services, 'openCode' | 'queues' | 'terminals'>,
    private readonly book: SpaceBook,
  ) {}

  async isAtWork(id: string): Promise<boolean> {
    const answer = await this.needs.openCode.request('/api/session/active', {
      directory: spaceDirectory(id),
      signal: AbortSignal.timeout(10_000),
    })
    return Object.keys(((await answer.json()) as { data: object }).data).length > 0
  }

  /** Messages that wait for their turn. */
  countQueued(id: string): number {
    const { queues } = this.needs
    const waiting = queues
      .sessionIds()
      .map((session) => queues.queueOf(session))
      .filter(({ directory }) => spaceIdOfDirectory(directory) === id)
    return waiting.reduce((sum, { items }) => sum + items.length, 0)
  }

  async isIdle(id: string): Promise<boolean> {
    // What is known without asking the agent is checked first.
    if (this.countQueued(id) > 0 || this.book.find(id)?.setup?.state === 'running') return false
    const hasTerminal = (await this.needs.terminals.listCommandsBelow(spaceDirectory(id))).length > 0
    // An agent that fails to answer, or takes longer than ten seconds, counts as at work, so a
    // space in doubt is never called idle.
    return !hasTerminal && !(await this.isAtWork(id).catch(() => true))
  }
}
