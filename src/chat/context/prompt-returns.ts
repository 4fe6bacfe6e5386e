import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { dataUrlByteSize } from '../../sessions/attachments/data-url'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { registerPromptReturns, type ReturnedPrompt } from '../../sessions/sending/revert-and-fork'
import type { FilePart, MessageRecord } from '../../runtime/opencode/records'
import { isSameContent } from '../../sync/same-content'
import { changeComposerText, getComposerText } from '../composer/content/composer-texts'
import { takeHandoffs } from '../composer/content/handoffs'
import { restoreAttachments } from '../composer/content/stored-attachments'
import { giveWay } from '../composer/intake/cited-files'
import { followPrompt } from '../sending/prompt-agent'
import { contextDraftFromPayload } from './context-drafts'
import { readContextPayload } from './context-payload'

// A prompt that is taken back or forked returns to the composer with its quotes and comments, and leaves it when it is
// restored.

/** By session, the prompt that its composer got last since the page was loaded. Other devices may have got others. */
const received = new Map<string, { id: string | undefined; hasBroughtAgent: boolean }>()

const idOf = ({ messages }: ReturnedPrompt) => messages.at(-1)?.id

registerPromptReturns({
  restoreFiles(files, { identity }) {
    giveWay(identity, files)
    restoreAttachments(files, identity)
  },

  restoreAgent(prompt, { identity: { sessionId } }) {
    const id = idOf(prompt)
    if (sessionId) received.set(sessionId, { id, hasBroughtAgent: followPrompt(sessionId, { to: id }) })
  },

  restoreComments(messages, { contextTarget }) {
    for (const draft of readDrafts(messages)) useContextDraftsStore.getState().addDraft(contextTarget, draft)
  },

  /** What the user has changed since is a prompt of its own, and stays. */
  withdraw(prompts, { identity, contextTarget: target }) {
    const { sessionId } = identity
    const last = sessionId ? received.get(sessionId) : undefined
    const prompt = last ? prompts.find((one) => idOf(one) === last.id) : prompts[0]
    if (!sessionId || !prompt) return
    received.delete(sessionId)
    const { text, files, messages } = prompt
    const input = useComposerInputStore.getState()
    takeHandoffs(identity)
    const attached = selectAttachedFiles(input, identity)
    // One of the two may only say where the file lies.
    const isOf = ({ dataUrl, filename, size }: AttachedFile, { url, filename: name }: FilePart) =>
      url === dataUrl || (size > 0 && size === dataUrlByteSize(url) && filename === name)
    const kept = attached.filter((file) => !files.some((returned) => isOf(file, returned)))
    const held = getComposerText(identity).text
    const before = held === text || !held.trim() ? '' : held.endsWith(`\n\n${text}`) ? held.slice(0, -text.length - 2) : null
    if (before === null) return
    // One that didn't come with the prompt was picked for something else.
    const hasBroughtAgent = last ? last.hasBroughtAgent : held.trim() || kept.length < attached.length
    if (hasBroughtAgent) followPrompt(sessionId, { from: idOf(prompt) })
    changeComposerText(identity, { text: before })
    if (kept.length < attached.length) input.setAttachedFiles(identity, kept)
    const { getDrafts, removeDraft } = useContextDraftsStore.getState()
    const returned = readDrafts(messages)
    for (const { id, ...draft } of getDrafts(target)) if (returned.some((one) => isSameContent(one, draft))) removeDraft(target, id)
  },
})

function readDrafts(messages: readonly MessageRecord[]) {
  return messages.flatMap((message) => {
    const payload = readContextPayload(message)
    return (payload && contextDraftFromPayload(payload)) ?? []
  })
}
