import { focusInputOf } from '../../../sessions/chat-scope'
import { type DraftIdentity, identityOfDraftKey } from '../../../sessions/drafts/composer-drafts'
import { type Handoff, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { isTyping, untilTypingPauses } from '../../../ui/typing'
import { beginDraft } from './begin-draft'
import { changeComposerText, getComposerText, restoreComposerText } from './composer-texts'
import { hideBehind } from './hidden-parts'

// What other parts of the window hand over stands in the composer's text from then on, also while the window shows another chat.

let lastReplacement = ''

function take(identity: DraftIdentity, { text, hidden = [], replacesLast }: Handoff): void {
  // What the user wrote is never replaced, only what was handed over before.
  if (replacesLast && getComposerText(identity).text === lastReplacement) changeComposerText(identity, { text: '' })
  if (replacesLast) lastReplacement = text
  const parts = hidden.map((part) => ({ text: part, synthetic: true as const }))
  restoreComposerText(identity, text, [], 'normal', hideBehind(text, parts))
}

/** Those for one composer, at once: it is about to be moved or read. */
export function takeHandoffs(identity: DraftIdentity): void {
  const handoffs = useComposerInputStore.getState().takeHandoffs(identity)
  if (handoffs.length > 0 && identity.sessionId === null) beginDraft(identity)
  for (const handoff of handoffs) take(identity, handoff)
}

/** What comes by itself waits for a pause: Enter would send it together with the words that are being typed. */
async function takeAll(): Promise<void> {
  if (isTyping()) await untilTypingPauses()
  for (const key of useComposerInputStore.getState().handoffs.keys()) {
    const identity = identityOfDraftKey(key)
    takeHandoffs(identity)
    // A moment later: whoever hands something over has often just opened the chat that it is for.
    setTimeout(() => globalThis.requestAnimationFrame?.(() => leadTo(identity)))
  }
}

/** A prompt that was taken back comes late: whoever writes elsewhere by then would send the agent the rest of that. */
function leadTo(identity: DraftIdentity): void {
  if (!isTextEntryTarget(document.activeElement)) focusInputOf(identity)
}

useComposerInputStore.subscribe(({ handoffs }, before) => {
  if (handoffs !== before.handoffs && handoffs.size > 0) void takeAll()
})
void takeAll()
