import { toFileUrl } from '../../../lib/paths'
import type { FilePart } from '../../../runtime/opencode/records'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { toRestoredAttachment, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import type { HistoryAttachment } from '../../../sessions/drafts/prompt-history'
import { promptHistorySessionKey, usePromptHistoryStore } from '../../../sessions/drafts/prompt-history-store'
import { findSentFiles } from '../../../sessions/drafts/sent-files'
import { changeComposerText, getComposerText, writtenText } from './composer-texts'
import { selectAttachments } from './stored-attachments'

const recalledPrefix = 'history-'

/**
 * Shows the prompt before (-1) or after (1) the one that shows; behind the newest comes what was being written. Files that
 * the user attached stay where they are. Answers the new text, or null when there is no such step.
 */
export function stepThroughHistory(identity: DraftIdentity, step: -1 | 1): string | null {
  const { runtimeKey, directory, sessionId } = identity
  const entries = usePromptHistoryStore.getState().readEntries(runtimeKey, promptHistorySessionKey(runtimeKey, directory, sessionId))
  const held = getComposerText(identity)
  const index = Math.min(held.recall?.index ?? entries.length, entries.length) + step
  if (index < 0 || (step > 0 && !held.recall)) return null
  const entry = entries[index]
  const setAside = writtenText(held)
  const text = entry?.text ?? setAside
  changeComposerText(identity, { text, recall: entry ? { index, shown: text, setAside } : null })

  const input = useComposerInputStore.getState()
  const attached = selectAttachments(input, identity)
  const own = attached.filter(({ id }) => !id.startsWith(recalledPrefix))
  const recalled = (entry?.attachments ?? []).flatMap((attachment) => historyAttachmentToFile(attachment) ?? [])
  if (recalled.length > 0 || own.length < attached.length) input.setAttachedFiles([...own, ...recalled], identity)

  const sent = findSentFiles((entry?.attachments ?? []).filter(({ source }) => source === 'sent'))
  const attach = (files: FilePart[]) => {
    if (getComposerText(identity).recall?.shown !== text) return
    const restored = files.map(({ url, mime, filename = '' }) => toRestoredAttachment({ url, mimeType: mime, filename }))
    input.restoreAttachedFiles(restored.map((file) => ({ ...file, id: recalledPrefix + file.id })), identity)
  }
  if (Array.isArray(sent)) attach(sent)
  else void sent.then(attach)
  return text
}

function historyAttachmentToFile({ key, source, reference, filename, mimeType, size }: HistoryAttachment): AttachedFile | null {
  if (!reference || source === 'sent') return null
  const fields = { id: `${recalledPrefix}${key}`, file: new File([], filename, { type: mimeType }), filename, mimeType, size }
  if (source === 'file-url') return { ...fields, dataUrl: reference, source: 'local', serverPath: reference }
  return { ...fields, dataUrl: toFileUrl(reference), source: 'vscode', vscodePath: reference, vscodeSource: 'file' }
}
