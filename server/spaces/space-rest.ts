import { serverTexts } from '../../src/contract/server-texts'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import type { Services } from '../services'
import { isForgotten } from '../sessions/forgotten'
import { goalOf, type SessionBook } from '../sessions/session-book'
import type { SpaceBook } from './space-book'

type Needs = Pick<Services, 'queues'> & { sessions: Pick<SessionBook, 'metadata' | 'patchMetadata'> }

/**
 * Goals and waiting messages of a space would go on as soon as it runs again, perhaps days later and only to look at its files. After the
 * user has stopped it, they wait until the user lets them go on.
 */
export class SpaceRest {
  constructor(
    private readonly needs: Needs,
    private readonly book: SpaceBook,
  ) {}

  /** `isDue`: of what was touched last at this time. */
  async begin(id: string, isDue: (time: number) => boolean = () => true): Promise<void> {
    const { queues, sessions } = this.needs
    for (const session of queues.sessionIds()) {
      const { directory, items } = queues.queueOf(session)
      if (spaceIdOfDirectory(directory) === id && items.every(({ createdAt }) => isDue(createdAt)))
        await queues.change(session, (queue) => ({ ...queue, isResting: true }))
    }
    for (const session of this.book.find(id)?.sessions ?? []) {
      const { id: sessionId } = session as { id: string }
      const goal = goalOf(sessions.metadata(sessionId))
      if (goal?.status !== 'active' || !isDue(goal.updatedAt)) continue
      const pause = { status: 'paused', statusReason: serverTexts['server.goal.spaceStopped'], updatedAt: Date.now() }
      // Somebody may be removing it in this moment.
      await sessions.patchMetadata(sessionId, { morvalen: { goal: pause } }, goal.id).catch(() => {})
    }
  }

  /** A space also stops in other ways, and its user may have been away for long since. */
  beginIfForgotten(id: string): Promise<void> {
    return this.begin(id, isForgotten)
  }
}
