/*
 * Runs the life of a side session: claim, fork, link, question, and in the end promotion or
 * deletion. The tie is kept twice, as marks in the fork's metadata that name the parent and as a
 * link in the parent's metadata that names the fork, and both are written or undone together where
 * a step fails. The panel store holds the passing flags per parent. Each operation notes the
 * runtime key at its start and hands it to the later calls, since the user may switch runtimes
 * during a wait.
 */
import { rememberSessionChoice, type SendChoice } from '../../config/choices/send-choice'
import type { PermissionMode } from '../../contract/permissions'
import type { MorvalenMetadata } from '../../contract/sessions'
import { translateNow } from '../../i18n/translate-now'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { getBtwPanelState, useBtwPanelStore } from '../../sessions/btw-panel-store'
import { findSessionRecord, openChildStore } from '../../sessions/lists/child-store-sessions'
import { cleanForkMetadata } from '../../sessions/metadata/fork-metadata'
import { withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { findPromptStart } from '../../sessions/sending/prompt-messages'
import { renameSessionAndRefresh } from '../../sessions/operations/rename-session'
import { deleteSession } from '../../sessions/operations/session-lifecycle'
import { rememberSessionDirectory } from '../../sessions/session-memory'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import { assertExpectedRuntime } from '../../sessions/operations/session-server'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { sendMessage } from '../sending/send-message'
import type { AdditionalPart, SendAttachment } from '../sending/send-types'
import { sideConversationNote } from './side-texts'

// A question about a session that does not become part of it: it goes to a fork, which stays linked to its parent.

export type BtwSessionRequest = SendChoice & {
  parentSessionId: string
  expectedRuntimeKey?: string
  question: string
  /** The parent's. */
  directory: string
  attachments?: SendAttachment[]
  additionalParts?: AdditionalPart[]
  skills?: readonly string[]
  /**
   * An explicit mode must be applied or the creation fails. Left out, the mode is derived from the
   * parent and a failure to set it is tolerated.
   */
  permissionMode?: PermissionMode
}

/**
 * `directory` is the folder of the side session here, while BtwSessionRequest carries the
 * parent's.
 */
export type BtwSessionRef = { parentSessionId: string; btwSessionId: string; directory: string }

const longestTitle = 60

const { setPanelState, clearPanelState } = useBtwPanelStore.getState()

/** Only one send may create the side session. Null: it is not this one. */
export async function claimBtwSend(parentSessionId: string, runtimeKey: string, step: () => Promise<unknown>): Promise<symbol | null> {
  const { pending, creating, pendingSend } = getBtwPanelState(parentSessionId)
  // No await lies between this check and the write of the token, so of two sends in a row the
  // second already finds `pendingSend` and gets null.
  if (runtimeKey !== getRuntimeKey() || !pending || creating || pendingSend) return null
  const token = Symbol('side question')
  // A symbol equals only itself, so a claim that was cleared and taken by a later send is not
  // mistaken for this one.
  const isHeld = () => getBtwPanelState(parentSessionId).pendingSend === token
  setPanelState(parentSessionId, { pendingSend: token })
  try {
    await step()
  } catch (error) {
    // Only the own claim is released; a newer one stays untouched.
    if (isHeld()) setPanelState(parentSessionId, { pendingSend: undefined })
    throw error
  }
  if (!isHeld()) return null
  if (runtimeKey === getRuntimeKey()) return token
  // The claim is still held but the runtime has changed, so the draft state is dropped as a whole.
  clearPanelState(parentSessionId)
  return null
}

/** Forks the parent and asks the question there. A failure leaves no fork and no link behind. */
export async function createBtwSession(request: BtwSessionRequest): Promise<SessionRecord> {
  const { parentSessionId, directory, expectedRuntimeKey = getRuntimeKey() } = request
  // Thrown before the `try`, so the `finally` below cannot clear the flag of the creation that is
  // already running.
  if (getBtwPanelState(parentSessionId).creating) throw new Error('btw session creation already in progress')
  assertExpectedRuntime(expectedRuntimeKey)
  setPanelState(parentSessionId, { creating: true })
  try {
    // Both are taken before the first await, so messages that arrive while the module loads do not
    // shift the fork point.
    const [runtime, before] = [captureRuntime(), findForkPoint(parentSessionId, directory)]
    // The first screen does without.
    const { forkBefore } = await import('../../sessions/sending/revert-and-fork')
    const fork = await forkBefore(parentSessionId, before, { directory, runtime })
    try {
      const place = { id: fork.id, directory: fork.directory || directory, runtimeKey: expectedRuntimeKey }
      const marked = await prepareFork(place, request)
      await linkAndAsk(place, request)
      return marked
    } catch (error) {
      // An error of the clean-up is swallowed, so the caller gets the one that caused it.
      await deleteSession(fork.id, { expectedRuntimeKey }).catch(() => {})
      throw error
    }
  } finally {
    // After a switch the store speaks for another runtime, and its flag is left alone.
    if (expectedRuntimeKey === getRuntimeKey()) setPanelState(parentSessionId, { creating: false })
  }
}

/** The fork knows all that the user sees, but for an answer that is still being written. */
function findForkPoint(sessionId: string, directory: string): string | undefined {
  const state = openChildStore(directory)?.getState()
  if (!state) return undefined
  // A reverted session is cut at the revert mark, which takes precedence over the state of the
  // last answer.
  const reverted = findSessionRecord(state, sessionId)?.revert?.messageID
  if (reverted) return reverted
  const messages: readonly MessageRecord[] = state.message[sessionId] ?? []
  const answer = messages.findLast(({ role }) => role === 'assistant')
  // With u1, a1 completed, u2 and a2 unfinished, the fork point is the prompt start that belongs
  // to a2. Were a2 completed, or were there no answer at all, the result is undefined and names no
  // cut.
  return answer && answer.time.completed === undefined ? findPromptStart(messages, answer.id) : undefined
}

type Fork = { id: string; directory: string; runtimeKey: string }

async function prepareFork({ id, directory, runtimeKey }: Fork, request: BtwSessionRequest): Promise<SessionRecord> {
  assertExpectedRuntime(runtimeKey)
  rememberSessionDirectory(id, directory)
  rememberSessionChoice(id, request, { isModelChosen: true })
  // An explicit 'ask' is still written, whereas an 'ask' derived from the parent is skipped.
  const mode = request.permissionMode ?? resolveCopyPermissionMode(request.parentSessionId)
  // Without a mode of its own a session asks.
  if (request.permissionMode || mode !== 'ask') {
    await usePermissionStore
      .getState()
      .setSessionMode(id, mode)
      .catch((error: unknown) => {
        // A mode the user chose must not be lost silently: rethrowing makes createBtwSession
        // delete the fork.
        if (request.permissionMode) throw error
        console.warn('Failed to apply the default permission mode to the btw fork:', error)
      })
  }
  // Checked again because setting the mode may have waited long enough for the runtime to change.
  assertExpectedRuntime(runtimeKey)
  // The boundary has to be read before linkAndAsk sends the question, or the newest message might
  // no longer be a copied one. It is undefined for a fork without messages.
  const { items } = await opencodeClient.getSessionMessages(id, { limit: 1 }, directory)
  const marks = {
    kind: 'btw',
    originalSessionID: request.parentSessionId,
    btwBoundaryMessageID: items.at(-1)?.info.id,
    // What the copy says of the parent alone.
    btwPromoted: undefined,
    pinned: undefined,
    work: undefined,
    assist: undefined,
    verdict: undefined,
  } as const
  const marked = await updateSessionMetadata(id, directory, (held) => withMorvalenMetadata(cleanForkMetadata(held), marks), runtimeKey)
  // Array.from splits by code points, so the cut at 60 does not halve an emoji made of a surrogate
  // pair. "  Why\n does   it fail? " becomes "Why does it fail?", 17 characters and uncut.
  const title = Array.from(request.question.replace(/\s+/g, ' ').trim()).slice(0, longestTitle).join('')
  // Not awaited and allowed to fail: the title is no reason to hold up the question or to delete
  // the fork. A blank question leaves the name as it is.
  if (title) renameSessionAndRefresh(id, title, { directory, expectedRuntimeKey: runtimeKey }).catch(() => {})
  return marked
}

async function linkAndAsk({ id, directory, runtimeKey }: Fork, request: BtwSessionRequest): Promise<void> {
  const { parentSessionId, question, providerID, modelID, agent, variant, attachments = [], additionalParts = [], skills } = request
  // Marks the parent, in the parent's folder; undefined takes the link away again.
  const link = (btwSessionID: string | undefined) => changeMarks(parentSessionId, request.directory, { btwSessionID }, runtimeKey)
  // The note always comes first and is sent once: additional parts of [note, x] give [note, x],
  // not the note twice.
  const parts = [{ text: sideConversationNote, synthetic: true }, ...additionalParts.filter(({ text }) => text !== sideConversationNote)]
  // Outside the `try`, since a link that failed needs no unlinking. Nothing has been sent at that
  // point, and createBtwSession removes the fork.
  await link(id)
  try {
    const choice = { providerID, modelID, agent, variant }
    await sendMessage({ session: { runtimeKey, sessionId: id, directory }, text: question, choice, attachments, parts, skills })
  } catch (error) {
    await link(undefined).catch(() => {})
    throw error
  }
}

function changeMarks(sessionId: string, directory: string | null, marks: MorvalenMetadata, runtimeKey: string): Promise<SessionRecord> {
  return updateSessionMetadata(sessionId, directory, (metadata) => withMorvalenMetadata(metadata, marks), runtimeKey)
}

/** Makes an ordinary session of it and opens that. After a failure it is the side conversation as before. */
export async function promoteBtwSession({ parentSessionId, btwSessionId, directory }: BtwSessionRef): Promise<void> {
  const runtimeKey = getRuntimeKey()
  const attention = noteAttention()
  // Filled by the updater below with the metadata as it was before the marks changed, to be put
  // back if the parent cannot be updated.
  let before: Record<string, unknown> = {}
  await updateSessionMetadata(
    btwSessionId,
    directory,
    (metadata) => {
      before = metadata
      const marks = { kind: undefined, originalSessionID: undefined, btwBoundaryMessageID: undefined, btwPromoted: true } as const
      return withMorvalenMetadata(metadata, marks)
    },
    runtimeKey,
  )
  try {
    await changeMarks(parentSessionId, null, { btwSessionID: undefined }, runtimeKey)
  } catch (error) {
    // Puts the whole saved metadata back, so the fork is marked as a side session again while the
    // parent still links to it.
    await updateSessionMetadata(btwSessionId, directory, () => before, runtimeKey).catch(() => {})
    throw error
  }
  // Only after both writes, so a failed promotion leaves the panel state as it was.
  clearPanelState(parentSessionId)
  openSessionFor(attention, { id: btwSessionId, directory }, translateNow('chat.btw.toast.promoted'))
}

/** The panel goes at once. Answers false, and shows it again, when the session could not be deleted. */
export async function destroyBtwSession({ parentSessionId, btwSessionId }: BtwSessionRef): Promise<boolean> {
  const runtimeKey = getRuntimeKey()
  // `destroying` makes useBtwPanel answer with no session id, which hides the panel before the
  // server replies. `pending` is set to false so that a true found after the deletion can only be
  // a new draft.
  setPanelState(parentSessionId, { destroying: true, pending: false })
  const isDeleted = await deleteSession(btwSessionId, { expectedRuntimeKey: runtimeKey }).catch(() => false)
  const isNextBegun = getBtwPanelState(parentSessionId).pending
  // Clearing would also throw away a side conversation the user began during the deletion, so in
  // that case only `destroying` and `collapsed` are reset and the draft stays.
  if (isDeleted && !isNextBegun) clearPanelState(parentSessionId)
  else setPanelState(parentSessionId, { destroying: false, collapsed: false })
  return isDeleted
}
