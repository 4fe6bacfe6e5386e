import { translateNow } from '../../i18n/translate-now'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageRecord } from '../../runtime/opencode/records'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { readRevertMarker } from '../../sessions/sending/revert-marker'
import { clearSessionRevert, refreshSessionMessages, revertToMessage } from '../../sessions/sending/revert-and-fork'
import { readTypedPrompt } from '../../sessions/sending/typed-prompt'
import { readMessageParts, readSessionMessages } from '../../sync/sync-reads'
import { toast } from '../../ui/toast'
import '../context/prompt-returns'
import { readPromptRemarks } from '../context/prompt-remarks'
import { askBesideLaterChanges } from './ask-beside-later-changes'
import { readLoggedReverts, readRevertedFiles, writeRevertedFiles } from './reverted-files'
import { afterOthers } from './take-backs'

const previewLength = 50

// All of them answer false when the user rather leaves the session as it is.

export function revertSessionToMessage(sessionId: string, messageId: string): Promise<boolean> {
  return afterOthers(sessionId, () => revertByNewest(sessionId, messageId))
}

export function restoreRevertedMessages(sessionId: string): Promise<boolean> {
  return afterOthers(sessionId, async () => {
    if (!(await mayPutFilesBack(sessionId))) return false
    await writeRevertedFiles(sessionId, () => clearSessionRevert(sessionId))
    return true
  })
}

/** `messages`: those that are to be taken back. `revertedSince`: when the first one came that is taken back already. */
async function mayPutFilesBack(sessionId: string, messages?: readonly MessageRecord[], revertedSince?: number): Promise<boolean> {
  const directory = getDirectoryForSession(sessionId)
  const learnMore = () => readLoggedReverts(sessionId)
  return !directory || askBesideLaterChanges({ directory, messages, reverted: readRevertedFiles(sessionId), revertedSince, learnMore })
}

/** Reverts by what OpenCode holds now: another device may have written since. */
async function revertByNewest(sessionId: string, messageId: string): Promise<boolean> {
  await refreshSessionMessages(sessionId)
  const messages = readSessionMessages(sessionId)
  const [start, cut] = [messageId, readRevertMarker(sessionId)].map((id) => messages.findIndex((message) => message.id === id))
  const standing = start! < 0 ? [] : messages.slice(start, cut! < 0 ? undefined : cut)
  if (!(await mayPutFilesBack(sessionId, standing, messages[cut!]?.time.created))) return false
  await writeRevertedFiles(sessionId, () => revertToMessage(sessionId, messageId))
  return true
}

/** Takes back the last prompt that still stands. */
export async function undo(sessionId: string): Promise<boolean> {
  const messages = readSessionMessages(sessionId)
  const target = splitPrompts(messages, readRevertMarker(sessionId))?.standing.at(-1)
  if (!target) return true
  const text = readTypedPrompt(target, readMessageParts(target.id)).text || readPromptRemarks(messages, target.id)
  const preview = text.length > previewLength ? `${text.slice(0, previewLength)}...` : text || translateNow('chat.revert.toast.noText')
  if (!(await revertByNewest(sessionId, target.id))) return false
  toast.success(translateNow('chat.revert.toast.undo', { preview }))
  return true
}

/** Brings back the first prompt that was taken back. */
export async function redo(sessionId: string): Promise<boolean> {
  if (!readRevertMarker(sessionId)) return true
  await refreshSessionMessages(sessionId)
  const [first, next] = splitPrompts(readSessionMessages(sessionId), readRevertMarker(sessionId))?.reverted ?? []
  if (!first) return true
  if (!(await mayPutFilesBack(sessionId))) return false
  // What the agent has yet to read can't be taken back again: it would leave the session.
  const isLast = !next || (await opencodeClient.isAnyWaiting(sessionId, [next.id], getDirectoryForSession(sessionId) ?? undefined))
  await writeRevertedFiles(sessionId, () => (isLast ? clearSessionRevert(sessionId) : revertToMessage(sessionId, next.id)))
  toast.success(translateNow('chat.revert.toast.redo'))
  return true
}

/** The user's prompts before the marker and from it on; it may stand on the context of one. Null when it isn't loaded. */
function splitPrompts(messages: readonly MessageRecord[], marker: string | undefined) {
  const cut = marker ? messages.findIndex(({ id }) => id === marker) : messages.length
  if (cut < 0) return null
  const isPrompt = ({ role }: MessageRecord) => role === 'user'
  return { standing: messages.slice(0, cut).filter(isPrompt), reverted: messages.slice(cut).filter(isPrompt) }
}
