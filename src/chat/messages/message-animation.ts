import type { MessageRecord } from '../../runtime/opencode/records'
import { RecentKeys } from '../../sync/recent-keys'

/** Clocks of server and window differ, and an answer may begin just before its session is shown. */
const leeway = 5_000

/** Tells answers that arrive while their session is watched from those that were there before. Each is new only once. */
export class MessageAnimationTracker {
  private static instance: MessageAnimationTracker | undefined
  /** Only of sessions that are shown: what was there when one is shown again is no news. */
  private readonly watches = new Set<{ sessionId: string; start: number }>()
  private readonly seen = new RecentKeys()

  static getInstance(): MessageAnimationTracker {
    return (this.instance ??= new MessageAnimationTracker())
  }

  /** Answers how to tell that the session is shown no longer. */
  recordSessionStart(sessionId: string): () => void {
    const watch = { sessionId, start: Date.now() }
    this.watches.add(watch)
    return () => void this.watches.delete(watch)
  }

  shouldAnimateMessage({ id, role, time }: MessageRecord, sessionId: string): boolean {
    const start = [...this.watches].findLast((watch) => watch.sessionId === sessionId)?.start
    return role === 'assistant' && start !== undefined && time.created > start - leeway && this.seen.add(id)
  }
}
