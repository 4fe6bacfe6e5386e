import type { MessageRecord } from '../../runtime/opencode/records'
import { RecentKeys } from '../../sync/recent-keys'

/** Clocks of server and window differ, and an answer may begin just before its session is shown. */
const leeway = 5_000

/** Tells answers that arrive while their session is watched from those that were there before. Each is new only once. */
export class MessageAnimationTracker {
  private static instance: MessageAnimationTracker | undefined
  private readonly sessionStarts = new Map<string, number>()
  private readonly seen = new RecentKeys()

  static getInstance(): MessageAnimationTracker {
    return (this.instance ??= new MessageAnimationTracker())
  }

  recordSessionStart(sessionId: string): void {
    this.sessionStarts.set(sessionId, Date.now())
  }

  shouldAnimateMessage({ id, role, time }: MessageRecord, sessionId: string): boolean {
    const start = this.sessionStarts.get(sessionId)
    return role === 'assistant' && start !== undefined && time.created > start - leeway && this.seen.add(id)
  }
}
