import { createLocalId } from '../../../sessions/queue/message-queue'
import { hideUnsent, showUnsent } from '../../../sessions/queue/message-queue-copy'
import type { SendChoice } from '../../sending/send-types'
import type { ComposerTarget } from '../composer-types'
import { type ComposerContent, hasContent } from '../content/composer-content'
import type { UnsentMessage } from '../content/unsent-messages'

/** A message that has left the composer and is nowhere else yet. */
export type TakenMessage = { target: ComposerTarget; content: ComposerContent; unsent: UnsentMessage; choice: SendChoice }

/** A few words must not overtake an upload that was sent before them. Meanwhile they show among the queued messages. */
export async function awaitTurn({ target: { queueTarget: target }, content, unsent, choice }: TakenMessage): Promise<void> {
  if (!unsent.turn) return
  const { text, attachments } = content
  const message = { id: createLocalId(), createdAt: Date.now(), content: text, text, attachments, sendConfig: choice }
  const row = target && hasContent(content) ? { target, message } : null
  if (row) showUnsent(row)
  await unsent.turn
  if (row) hideUnsent(row)
}
