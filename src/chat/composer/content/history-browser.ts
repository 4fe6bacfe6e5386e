import { toFileUrl } from '../../../lib/paths'
import type { FilePart } from '../../../runtime/opencode/records'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { dataUrlByteSize } from '../../../sessions/attachments/data-url'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, toRestoredAttachment, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import type { HistoryAttachment, HistorySubmission } from '../../../sessions/drafts/prompt-history'
import { promptHistorySessionKey, usePromptHistoryStore } from '../../../sessions/drafts/prompt-history-store'
import { openChildStore } from '../../../sessions/lists/child-store-sessions'
import { getQueueForTarget } from '../../../sessions/queue/message-queue-store'
import { readTypedPrompt } from '../../../sessions/sending/typed-prompt'
import { finishRestoredFiles } from '../../attachments/attach-files'
import { lateModule } from '../../../ui/late-module'
import { citedFiles } from '../intake/attach-pasted'
import { changeComposerText, getComposerText, subscribeComposerTexts, writtenText } from './composer-texts'
import { readQuotes } from './message-quotes'
import { dropRecalledFiles, followRecalledFiles, toRecalledFile } from './recalled-files'
import { restoreAttachments } from './stored-attachments'

const sentFiles = lateModule(() => import('../../../sessions/drafts/sent-files'))

/**
 * Shows the prompt before (-1) or after (1) the one that shows; behind the newest comes what was being written, with its files,
 * quotes and goal. Those without a word stay where they are: they are for the earlier prompt. Answers the new text, or null when there is no such step.
 */
export function stepThroughHistory(place: ContentPlace, step: -1 | 1): string | null {
  const { identity } = place
  const { runtimeKey, directory, sessionId } = identity
  const sessionKey = promptHistorySessionKey(runtimeKey, directory, sessionId)
  const entries = withPromptsOfSession(usePromptHistoryStore.getState().readEntries(runtimeKey, sessionKey), sessionKey)
  const { recall: shown } = getComposerText(identity)
  const index = Math.min(shown?.index ?? entries.length, entries.length) + step
  if (index < 0 || (step > 0 && !shown)) return null
  citedFiles.get()?.keepChangedPrompt(identity)
  const held = getComposerText(identity)
  const entry = entries[index]
  const setAside = writtenText(held)
  const text = entry?.text ?? setAside
  const setsAside = entry && !held.recall && setAside.trim() !== ''
  const { quotes, goal } = held.recall ?? {
    quotes: setsAside ? readQuotes(place).map(({ id }) => id) : [],
    goal: setsAside ? held.goal : undefined,
  }
  const recall = entry ? { index, shown: text, setAside, quotes, goal } : null
  changeComposerText(identity, { text, recall, ...(setsAside && { goal: undefined }) })
  if (setsAside) setFilesAside(identity)

  const input = useComposerInputStore.getState()
  dropRecalledFiles(identity)
  const referred = (entry?.attachments ?? []).flatMap((attachment) => historyAttachmentToFile(attachment) ?? []).map(toRecalledFile)
  input.addAttachedFiles(identity, referred)
  const leaveNamed = () => {
    const others = citedFiles.get()?.recallNamedFiles(identity, text, referred) ?? referred
    for (const file of referred) if (!others.includes(file)) input.removeAttachedFile(file.id)
  }
  leaveNamed()
  // Right after a reload nobody can say yet which of them the words mean.
  if (!citedFiles.get() && referred.length > 0)
    void citedFiles.load().then(() => getComposerText(identity).recall === recall && leaveNamed())
  followRecalledFiles(identity)

  const sent = entry ? (sentFiles.get()?.findSentFiles(entry) ?? sentFiles.load().then((module) => module?.findSentFiles(entry) ?? [])) : []
  const attach = (files: FilePart[]) => {
    if (!recall || getComposerText(identity).recall !== recall) return
    const restored = files.map(({ url, mime, filename = '' }) => toRestoredAttachment({ url, mimeType: mime, filename }))
    restoreAttachments(restored.map(toRecalledFile), identity)
    followRecalledFiles(identity)
  }
  if (Array.isArray(sent)) attach(sent)
  else void sent.then(attach)
  return text
}

/** Until no earlier prompt shows any more. */
function setFilesAside(identity: DraftIdentity): void {
  useComposerInputStore.getState().setFilesAside(identity, true)
  const stop = subscribeComposerTexts(() => {
    if (getComposerText(identity).recall) return
    stop()
    useComposerInputStore.getState().setFilesAside(identity, false)
    void finishRestoredFiles(selectAttachedFiles(useComposerInputStore.getState(), identity))
  })
}

/** In milliseconds, from Enter until the session has the prompt. */
const sendingTime = 5_000

/**
 * In the order in which the session got them: what was sent from another browser stands there alone, and what has waited in the queue
 * went out later than it was written. What still waits there was not sent yet.
 */
function withPromptsOfSession(entries: readonly HistorySubmission[], sessionKey: string | null): readonly HistorySubmission[] {
  if (!sessionKey) return entries
  const [runtimeKey, directory, sessionId] = JSON.parse(sessionKey) as [string, string, string]
  const { message = {}, part = {} } = openChildStore(directory)?.getState() ?? {}
  // By text: what was sent again stands where it was sent last.
  const prompts = new Map<string, { files: FilePart[]; created: number }>()
  for (const record of message[sessionId] ?? []) {
    if (record.role !== 'user') continue
    const { text, files } = readTypedPrompt(record, part[record.id])
    prompts.set(text, { files, created: record.time.created })
  }
  const waiting = getQueueForTarget({ runtimeKey, directory, sessionId }).map(({ content }) => content)
  const sent = entries.flatMap((entry) => {
    if (waiting.includes(entry.text)) return []
    return { ...entry, submittedAt: Math.max(entry.submittedAt, prompts.get(entry.text.trim())?.created ?? 0) }
  })
  const missing = [...prompts].flatMap(([text, { files, created }]): HistorySubmission[] => {
    // A snippet or a mention has other words in the session than those that were typed.
    const isSame = (entry: HistorySubmission) => entry.text.trim() === text || Math.abs(entry.submittedAt - created) < sendingTime
    if (!text || sent.some(isSame)) return []
    const attachments = files.map(({ id: key, filename = '', mime: mimeType, url }) => {
      return { key, source: 'sent' as const, reference: sessionKey, filename, mimeType, size: dataUrlByteSize(url) }
    })
    return [{ text, attachments, submittedAt: created }]
  })
  return [...sent, ...missing].sort((one, other) => one.submittedAt - other.submittedAt)
}

function historyAttachmentToFile({ source, reference, filename, mimeType, size }: HistoryAttachment): Omit<AttachedFile, 'id'> | null {
  if (!reference || source === 'sent') return null
  const fields = { file: new File([], filename, { type: mimeType }), filename, mimeType, size }
  if (source === 'file-url') return { ...fields, dataUrl: reference, source: 'local', serverPath: reference }
  return { ...fields, dataUrl: toFileUrl(reference), source: 'vscode', vscodePath: reference, vscodeSource: 'file' }
}
