import type { AttachedFile, SyntheticPart } from '../../../sessions/attachments/attached-file'
import { pendingSideId } from '../../../sessions/btw-panel-store'
import { chatsProjectId, getChatDirectoryRoot, isInChatDirectory } from '../../../sessions/directories/chat-directories'
import { clearDraft, type DraftIdentity, registerDraftCheck, registerDraftRescue } from '../../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { type ContentPlace, sessionContentPlace } from '../../../sessions/drafts/content-place'
import { followFolder } from '../../../sessions/drafts/commented-files'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { moveOpenComments } from '../../../sessions/drafts/open-comments-store'
import { inReadingOrder } from '../../../sessions/drafts/reading-order'
import { saveSeenComments } from '../../../sessions/drafts/save-open-comments'
import { openNewSessionDraft } from '../../../sessions/drafts/session-draft'
import { notify } from '../../../sessions/notify'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import type { InlineCommentDraft } from '../../../sync/comment-draft-storage'
import { isForgottenSession } from '../../../sync/forget-session'
import type { GoalWish, InputMode } from '../../sending/send-types'
import type { ComposerSendRequest } from '../composer-types'
import { citedFiles } from '../intake/attach-pasted'
import {
  changeComposerText,
  getComposerText,
  isOthersText,
  moveComposerText,
  readWrittenText,
  restoreComposerText,
  saveComposerTexts,
  writtenText,
} from './composer-texts'
import { takeHandoffs } from './handoffs'
import { hideBehind } from './hidden-parts'
import { readQuotes } from './message-quotes'
import { dropRecalledFiles, isRecalledFile, toOwnFile } from './recalled-files'
import { restoreAttachments } from './stored-attachments'

/** All that goes out with one message. */
export type ComposerContent = {
  text: string
  mentions: readonly string[]
  inputMode: InputMode
  /** Nobody typed the text: "@", "#" and "$" in it name nothing. */
  isVerbatim?: boolean
  attachments: AttachedFile[]
  /** Quotes and comments. */
  drafts: readonly InlineCommentDraft[]
  syntheticParts: SyntheticPart[]
  /** Queued messages that go out after it, if it goes into their queue. */
  precedes?: readonly string[]
  /** The session works towards it from this message on. */
  goal?: GoalWish
}

export const noContent: ComposerContent = { text: '', mentions: [], inputMode: 'normal', attachments: [], drafts: [], syntheticParts: [] }

export function readContent({ identity, contextTarget }: ContentPlace): ComposerContent {
  const { text, mentions, inputMode, precedes, goal, recall, hidden } = getComposerText(identity)
  // A shell command takes nothing along: the rest waits for the next prompt.
  if (inputMode === 'shell') return { ...noContent, text, inputMode }
  return {
    text,
    mentions: [...mentions],
    inputMode,
    attachments: selectAttachedFiles(useComposerInputStore.getState(), identity),
    drafts: inReadingOrder(readQuotes({ identity, contextTarget })),
    syntheticParts: recall ? [] : hidden.flatMap(({ parts }) => parts),
    precedes,
    goal,
  }
}

export function hasContent({ text, attachments, drafts }: ComposerContent): boolean {
  return /\S/.test(text) || attachments.length > 0 || drafts.length > 0
}

/** What was set aside for an earlier prompt comes back. A shell command is one alone: the next words may be for the agent. */
export function clearText(identity: DraftIdentity): void {
  const { recall, mentions, hidden } = getComposerText(identity)
  const written = recall?.setAside ? { text: recall.setAside, mentions, hidden } : { text: '', mentions: new Set<string>(), hidden: [] }
  changeComposerText(identity, { ...written, inputMode: 'normal', recall: null })
  saveComposerTexts()
}

type Preset = Pick<ComposerSendRequest, 'presetText' | 'takesWords'>

const keepsText = ({ presetText, takesWords }: Preset, inputMode: InputMode) =>
  presetText !== undefined && !(takesWords && inputMode === 'normal')

/** What goes out when the composer holds this. */
export function withPreset(content: ComposerContent, preset: Preset): ComposerContent {
  const { presetText = '' } = preset
  const { text, inputMode } = content
  if (keepsText(preset, inputMode)) return { ...content, text: presetText, inputMode: 'normal', syntheticParts: [] }
  // A message that could not go out has come back with it.
  return !presetText || `${text} `.startsWith(`${presetText} `) ? content : { ...content, text: `${presetText} ${text}`.trimEnd() }
}

/**
 * Empties the composer before the first wait of a send: a second Enter finds nothing, and what is typed next is no part of
 * this message.
 */
export function takeContent(place: ContentPlace, preset: Preset = {}, leavesOpenComments = false): ComposerContent {
  const { inputMode } = getComposerText(place.identity)
  if (!leavesOpenComments && inputMode !== 'shell') saveSeenComments(place)
  const isTextKept = keepsText(preset, inputMode)
  if (isTextKept) dropRecalledFiles(place.identity)
  const read = readContent(place)
  const content = { ...read, attachments: read.attachments.map(toOwnFile) }
  if (!isTextKept) citedFiles.get()?.rememberSentMessage(place.identity)
  // A command such as "/compact" leaves the wish to the message after it, a preset text takes it along.
  if (content.goal) changeComposerText(place.identity, { goal: undefined })
  if (inputMode !== 'shell') useComposerInputStore.getState().setAttachedFiles(place.identity, [])
  // Now, for what was set aside for an earlier prompt comes back with its files.
  if (!isTextKept) clearText(place.identity)
  for (const { id } of content.drafts) useContextDraftsStore.getState().removeDraft(place.contextTarget, id)
  return withPreset(content, preset)
}

/** Beside whatever the composer has got since; also when the window shows another chat or another server by now. */
export function giveBackContent(origin: ContentPlace, content: ComposerContent): void {
  const isGone = origin.identity.sessionId !== null && isForgottenSession(origin.identity.sessionId)
  const { identity, contextTarget } = isGone ? placeAfterDeletion(origin.identity) : origin
  const { mentions, inputMode, syntheticParts } = content
  const named = citedFiles.get()?.nameApartFrom(identity, content.text, content.attachments)
  const { text, files } = named ?? { text: content.text, files: content.attachments }
  restoreComposerText(identity, text, mentions, inputMode, hideBehind(text, syntheticParts))
  if (content.goal) changeComposerText(identity, { goal: content.goal })
  restoreAttachments(files, identity)
  if (content.drafts.length === 0) return
  // Issues are read anew when they are sent.
  const own = content.drafts.map((draft) => (draft.source === 'reference' ? { ...draft, code: '' } : draft))
  const drafts = followFolder(own, origin.contextTarget.directory, contextTarget.directory)
  useContextDraftsStore.getState().restoreDrafts({ ...contextTarget, runtimeKey: identity.runtimeKey }, drafts)
}

/** What was meant for a deleted session goes into the message of the next one in its folder. */
function placeAfterDeletion({ runtimeKey, directory }: DraftIdentity): ContentPlace {
  const isChat = isInChatDirectory(directory)
  const identity = { runtimeKey, directory: isChat ? chatsProjectId : directory, sessionId: null }
  const folder = (isChat && getChatDirectoryRoot()) || directory
  return { identity, contextTarget: { directory: folder, sessionKey: 'draft' } }
}

registerDraftRescue((identity) => {
  const { runtimeKey, directory, sessionId } = identity
  if (!sessionId) return
  const ids = [sessionId, pendingSideId(sessionId)]
  const written = ids.map((id) => sessionContentPlace({ runtimeKey, directory, sessionId: id })).filter((place) => isWrittenIn(place))
  const isShown = useSessionUiStore.getState().currentSessionId === sessionId
  if (written.length === 0) {
    // The session goes while somebody reads it.
    if (isShown) notify('info', 'chat.toast.sessionGone')
    return
  }
  const next = placeAfterDeletion(identity)
  if (isShown) openNewSessionDraft(next.identity.directory === chatsProjectId ? { target: 'chat' } : { directoryOverride: directory })
  for (const place of written) {
    const text = readWrittenText(place.identity)
    moveBesideText(place, next)
    clearDraft(place.identity, true)
    restoreComposerText(next.identity, writtenText(text), text.mentions, text.inputMode, text.hidden)
  }
  notify('info', 'chat.toast.sessionGoneTextKept')
})

function isWrittenIn({ identity, contextTarget }: ContentPlace, text = readWrittenText(identity)): boolean {
  return (
    writtenText(text).trim() !== '' ||
    selectAttachedFiles(useComposerInputStore.getState(), identity).some((file) => !isRecalledFile(file)) ||
    useContextDraftsStore.getState().getDrafts(contextTarget).length > 0
  )
}

registerDraftCheck((identity, isHere) => {
  const { directory, sessionId } = identity
  const place = { identity, contextTarget: { directory, sessionKey: sessionId ?? 'draft' } }
  // What another window has just sent is not there any more.
  return !(isHere && isOthersText(identity)) && isWrittenIn(place, getComposerText(identity))
})

const moveListeners = new Set<(from: ContentPlace, to: ContentPlace) => void>()

/** Tells other rooms, which may keep something beside a message, that what is written has moved. Answers how to stop. */
export function onContentMoved(listener: (from: ContentPlace, to: ContentPlace) => void): () => void {
  moveListeners.add(listener)
  return () => void moveListeners.delete(listener)
}

/** Between two composers of the window's server. */
export function moveContent(from: ContentPlace, to: ContentPlace): void {
  takeHandoffs(from.identity)
  // An earlier prompt that shows goes along like one that was changed, unless it covers something half-written.
  const { recall } = getComposerText(from.identity)
  if (recall && !recall.setAside.trim()) changeComposerText(from.identity, { recall: { ...recall, shown: '' } })
  for (const listener of moveListeners) listener(from, to)
  moveComposerText(from.identity, to.identity)
  moveBesideText(from, to)
}

function moveBesideText(from: ContentPlace, to: ContentPlace): void {
  dropRecalledFiles(from.identity)
  useComposerInputStore.getState().moveAttachedFiles(from.identity, to.identity)
  const { consumeDrafts, restoreDrafts } = useContextDraftsStore.getState()
  const drafts = followFolder(consumeDrafts(from.contextTarget), from.contextTarget.directory, to.contextTarget.directory)
  if (drafts.length > 0) restoreDrafts(to.contextTarget, drafts)
  moveOpenComments(from.contextTarget, to.contextTarget)
}
