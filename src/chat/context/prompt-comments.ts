import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { registerPromptComments } from '../../sessions/sending/revert-and-fork'
import { contextDraftFromPayload } from './context-drafts'
import { readContextPayload } from './context-payload'

// A prompt that is taken back or forked returns to the composer with its quotes and comments.

registerPromptComments({
  restore(messages, target) {
    for (const message of messages) {
      const payload = readContextPayload(message)
      const draft = payload && contextDraftFromPayload(payload)
      if (draft) useContextDraftsStore.getState().addDraft(target, draft)
    }
  },
})
