import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { dataUrlByteSize } from '../../sessions/attachments/data-url'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { ContentPlace } from '../../sessions/drafts/content-place'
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

/** What the composer holds beside the prompt. Null: the user has changed that since, or it never came here. */
function readTextBeside({ text }: ReturnedPrompt, { identity }: ContentPlace): string | null {
  const held = getComposerText(identity).text
  if (held === text || !held.trim()) return ''
  return held.endsWith(`\n\n${text}`) ? held.slice(0, -text.length - 2) : null
}

function findHeld(prompts: readonly ReturnedPrompt[], place: ContentPlace): ReturnedPrompt | undefined {
  const last = received.get(place.identity.sessionId ?? '')
  return prompts.find((one) => idOf(one) === last?.id) ?? prompts.find((one) => readTextBeside(one, place) !== null)
}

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

  findHeld,

  /** What the user has changed since is a prompt of its own, and stays. */
  withdraw(prompts, place) {
    const { identity, contextTarget: target } = place
    const { sessionId } = identity
    const prompt = findHeld(prompts, place)
    if (!sessionId || !prompt) return
    const noted = received.get(sessionId)
    const last = noted?.id === idOf(prompt) ? noted : undefined
    if (last) received.delete(sessionId)
    const { files, messages } = prompt
    const input = useComposerInputStore.getState()
    takeHandoffs(identity)
    const attached = selectAttachedFiles(input, identity)
    // One of the two may only say where the file lies.
    const isOf = ({ dataUrl, filename, size }: AttachedFile, { url, filename: name }: FilePart) =>
      url === dataUrl || (size > 0 && size === dataUrlByteSize(url) && filename === name)
    const kept = attached.filter((file) => !files.some((returned) => isOf(file, returned)))
    const before = readTextBeside(prompt, place)
    if (before === null) return
    // One that didn't come with the prompt was picked for something else.
    const hasBroughtAgent = last ? last.hasBroughtAgent : getComposerText(identity).text.trim() || kept.length < attached.length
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
