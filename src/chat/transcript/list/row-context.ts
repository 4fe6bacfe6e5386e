import type { MessageWithParts } from '../../../runtime/opencode/records'
import type { TranscriptScroller } from '../scroll/transcript-scroller'

/** What all rows of a list share. It stays the same object for as long as the list does, settings aside. */
export type RowContext = {
  scroller: TranscriptScroller
  directory: string | null
  groupsActivity: boolean
  showTurnChangedFiles: boolean
  onToggleTurnActivity(turnId: string): void
  shouldAnimateUserMessage(message: MessageWithParts): boolean
  onUserAnimationConsumed(messageId: string): void
}

/** Prompts that arrive while the list is shown make an entrance, once. */
export function createUserAnimations(newestAtStart: number) {
  const consumed = new Set<string>()
  return {
    shouldAnimateUserMessage: ({ info }: MessageWithParts) => {
      return info.role === 'user' && info.time.created > newestAtStart && !consumed.has(info.id)
    },
    onUserAnimationConsumed: (messageId: string) => void consumed.add(messageId),
  }
}
