import type { ComponentType } from 'react'
import { lateEntries } from '../../ui/late-entries'

/** Text that is selected in the transcript of a session. */
export type SelectionProps = {
  text: string
  /** Where it stands; missing when it reaches over several messages. */
  messageId?: string
  sessionId: string
  directory: string
  /** Nothing stays selected, and the bar goes. */
  onDone(): void
}

/** What other rooms offer for it, beside "Quote" and "Comment". */
export const selectionButtons = lateEntries<ComponentType<SelectionProps>>()
