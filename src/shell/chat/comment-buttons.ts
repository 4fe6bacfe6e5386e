import type { ComponentType } from 'react'
import { lateEntries } from '../../ui/late-entries'

type CommentButtonProps = {
  /** Adds to the comment. The words may come after its field is gone. */
  onTranscript(words: string): void
}

/** What other rooms offer beside the field of a comment on an answer. */
export const commentButtons = lateEntries<ComponentType<CommentButtonProps>>()
