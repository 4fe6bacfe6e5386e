import { longestObjective } from '../../../contract/sessions'
import { withoutNamedFiles } from '../../../lib/prompt/without-named-files'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import type { QueuedMessage } from '../../../sessions/queue/message-queue-store'
import { contextDraftFromPayload } from '../../context/context-drafts'
import { readContextPayload } from '../../context/context-payload'
import { returnToAgent } from '../../sending/prompt-agent'
import type { GoalWish, MessageGoal } from '../../sending/send-types'
import { nameApartFrom } from '../intake/cited-files'
import { changeComposerText, getComposerText, restoreComposerText } from './composer-texts'
import { hideBehind } from './hidden-parts'

/** A queued message is to be edited: its words and its context come back beside what the composer held when the user asked for it. */
export function ingestQueuedMessage(
  { identity, contextTarget }: ContentPlace,
  { content: queued, context = [], attachments = [], goal, sendConfig }: QueuedMessage,
  followers: readonly string[],
  heldWhenAsked?: string,
): void {
  // Pictures from the clipboard all have one name, and each goes with its own place in the text.
  const { text: content, files } = nameApartFrom(
    identity,
    queued,
    withoutNamedFiles(queued, attachments, ({ dataUrl }) => dataUrl),
  )
  const hidden = context
    .filter((entry) => entry.kind !== 'instruction' && !readQuote(entry))
    .map(({ text }) => ({ text, synthetic: true as const }))
  restoreComposerText(identity, content, [], 'normal', hideBehind(content, hidden), heldWhenAsked)
  if (!heldWhenAsked && sendConfig?.agent && identity.sessionId) returnToAgent(identity.sessionId, sendConfig.agent)
  if (goal) changeComposerText(identity, { goal: toWish(goal, queued) })
  changeComposerText(identity, { precedes: [...(getComposerText(identity).precedes ?? []), ...followers] })
  useComposerInputStore.getState().addAttachedFiles(identity, files)
  for (const entry of context) {
    const draft = readQuote(entry)
    if (draft) useContextDraftsStore.getState().addDraft(contextTarget, draft)
  }
}

function readQuote(entry: NonNullable<QueuedMessage['context']>[number]) {
  const payload = entry.kind === 'context' ? readContextPayload(entry) : null
  return payload && contextDraftFromPayload(payload)
}

/** A goal that was the message itself is the message as it will be. */
function toWish({ objective, isCut: _isCut, ...wish }: MessageGoal, text: string): GoalWish {
  return objective === text.trim().slice(0, longestObjective) ? wish : { ...wish, objective }
}
