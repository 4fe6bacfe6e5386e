/*
 * Carries out the steps of a review between an original session and its reviewer, against
 * OpenCode. `createReviewWorld` ties them to one runtime and directory: the reviewer is prepared,
 * messages are sent and read back, and a reviewer that nobody used is discarded. What goes into a
 * message is decided in `writeMessage`, by its kind. The two sessions find each other through
 * their metadata: the original holds `reviewSessionID`, the reviewer its kind and
 * `originalSessionID`. `findReviewer` follows that link to take up an earlier reviewer again.
 */
import { hiddenMark } from '../../contract/message-queue'
import { resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { wrapSystemNote } from '../../lib/prompt/agent-notes'
import { rememberSessionChoice, resolveSendSelection } from '../../config/choices/send-choice'
import { renderMagicPrompt } from '../../config/magic-prompts'
import { translateNow } from '../../i18n/translate-now'
import { opencodeClient } from '../../runtime/opencode/client'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { isMissing } from '../../runtime/opencode/errors'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import { createSession } from '../../sessions/operations/create-session'
import { deleteSession } from '../../sessions/operations/session-lifecycle'
import { abortSessionRun } from '../../sessions/sending/abort-session-run'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { clearRecordedSessionError } from '../../sync/activity/session-errors'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { listAncestors } from '../../sync/session-family'
import { syncSessionKnowledge } from '../../sync/session-knowledge'
import { type AutoReviewRun, isReviewer, readRunning, updateRun, wasStopped } from './auto-review-store'
import { endMark } from './end-mark'
import type { ReviewMessage, ReviewWorld } from './review-steps'

/**
 * Changes how many requests `readSince` needs, not what it returns.
 */
const messagesPerPage = 50

/** Both sessions as OpenCode has them at this moment: the window's own copy may lag behind, or lack one of them. */
export function createReviewWorld({ runtimeKey, directory }: Pick<AutoReviewRun, 'runtimeKey' | 'directory'>): ReviewWorld {
  // Null for a session that is unknown or archived; other failures are thrown. An unknown one
  // passes the test as well, since its `archived` reads as undefined, and comes back as the null
  // it is.
  const readSession = async (sessionId: string): Promise<SessionRecord | null> => {
    assertRuntimeUnchanged(runtimeKey)
    const session = await opencodeClient.getSession(sessionId, directory).catch(nullWhenUnknown)
    return session?.time.archived === undefined ? session : null
  }
  return {
    isRunning: (run) => readRunning(run) !== null,
    change: updateRun,
    wasStopped,
    interrupt: abortSessionRun,
    readSession,

    // Work in a session further down counts too: if a child of the reviewer is active, the
    // reviewer is among its ancestors and so at work.
    async isAtWork(sessionId) {
      assertRuntimeUnchanged(runtimeKey)
      const active = await opencodeClient.getActiveSessionStatuses(directory)
      // No answer must not pass for an idle session, or `discardReviewer` could delete one that is
      // busy.
      if (!active) throw new TypeError('OpenCode does not say what it works on.')
      return Object.keys(active).some((id) => id === sessionId || listAncestors(id).has(sessionId))
    },

    // Null means that the message doesn't exist. Otherwise the result starts with that message
    // itself and runs to the newest.
    async readSince(sessionId, messageId) {
      assertRuntimeUnchanged(runtimeKey)
      if (!(await opencodeClient.hasSessionMessage(sessionId, messageId, directory))) return null
      const messages: MessageWithParts[] = []
      for (let cursor: string | undefined; ;) {
        const page = await opencodeClient.getSessionMessages(sessionId, { limit: messagesPerPage, cursor, partShells: true }, directory)
        // Pages lead back in time, so each goes in front of those already read. With 120 messages
        // and the 30th wanted, the first page holds 71 to 120 and the second 21 to 70. The 30th is
        // then at index 9 of 100, and 91 messages are returned.
        messages.unshift(...page.items)
        const index = messages.findIndex(({ info }) => info.id === messageId)
        if (index >= 0) return messages.slice(index)
        cursor = page.cursor.next
        // The message was there a moment ago but no page held it, for instance because it was
        // removed in between.
        if (!cursor) return []
      }
    },

    // Can be repeated after a failure: the id is fixed in the run, so a reviewer that was already
    // created is found again and only the link is written.
    async prepareReviewer(run) {
      const { originalSessionID, reviewSessionID: id, choice } = run
      // Asks OpenCode directly and not through `readSession`, which gives null for an archived
      // session too. That would lead to a second creation under an id that is taken.
      if (!(await opencodeClient.getSession(id, directory).catch(nullWhenUnknown))) {
        const original = await opencodeClient.getSession(originalSessionID, directory)
        const title = translateNow('chat.autoReview.sessionTitle', {
          title: original.title || translateNow('sessions.sidebar.session.untitled'),
        })
        const { model, agent } = resolveSendSelection(choice)
        const metadata = withMorvalenMetadata({}, { kind: 'review', originalSessionID })
        await createSession({ id, title, directory, metadata, model, agent, mode: 'background' })
        const mode = resolveCopyPermissionMode(originalSessionID)
        // Without a mode of its own a session asks.
        if (mode !== 'ask') await usePermissionStore.getState().setSessionMode(id, mode)
      }
      // Creating the session may have taken a while, and the link must not be written to another
      // runtime.
      assertRuntimeUnchanged(runtimeKey)
      await updateSessionMetadata(originalSessionID, directory, (held) => withMorvalenMetadata(held, { reviewSessionID: id }), runtimeKey)
    },

    // Call it on the world object, since it reaches `isAtWork` through `this`.
    async discardReviewer(run) {
      const { reviewSessionID: id } = run
      const reviewer = await readSession(id)
      // Without the review mark in its metadata a session is left alone, whatever the run says.
      if (!reviewer || readMorvalenMetadata(reviewer).kind !== 'review') return
      // One message is enough to know that the session has been used.
      const { items } = await opencodeClient.getSessionMessages(id, { limit: 1, partShells: true }, directory)
      // Somebody may be writing there, or have begun another review.
      const isUsed = items.length > 0 || useSessionUiStore.getState().currentSessionId === id || (await this.isAtWork(id)) || isReviewer(id)
      // If one of the questions above fails, the error leaves the method before this line and the
      // session stays.
      if (!isUsed) await deleteSession(id, { expectedRuntimeKey: runtimeKey })
    },

    // The slow preparations come first, then the check that the run still goes on, then whatever
    // changes the session's state. The ids come from the caller, so it knows them before anything
    // is sent.
    async send(run, side, ids, message) {
      const id = side === 'original' ? run.originalSessionID : run.reviewSessionID
      const { text, note } = await writeMessage(message, run.autoReview)
      await syncSessionKnowledge(directory, id)
      // All of that took a moment.
      if (!readRunning(run)) return
      // Marks of an earlier abort or error are cleared only now, so a run that ended meanwhile
      // leaves them as they were.
      useSessionUiStore.getState().acknowledgeSessionAbort(id)
      clearRecordedSessionError(id)
      if (message.kind === 'first-review') rememberSessionChoice(id, run.choice)
      // The run's choice of model and agent goes along with the first review. Later messages carry
      // no selection.
      const selection = message.kind === 'first-review' ? resolveSendSelection(run.choice) : {}
      await opencodeClient.sendMessage({
        runtimeKey,
        directory,
        id,
        text,
        ...selection,
        messageId: ids.message,
        context: note ? [{ id: ids.note, text: note, metadata: hiddenMark }] : [],
      })
    },
  }
}

/**
 * For `catch`: only "not found" becomes null. If a failed connection did too, `prepareReviewer`
 * would take the reviewer for absent and try to create it.
 */
function nullWhenUnknown(error: unknown): null {
  if (isMissing(error)) return null
  throw error
}

/** `note` is the part that the transcript doesn't show as the user's words. */
export async function writeMessage(message: ReviewMessage, isAutomatic: boolean): Promise<{ text: string; note: string | null }> {
  // Goes with what the reviewer gets, `first-review` and `response`. The original session is never
  // asked for the end mark.
  const reviewerNote = isAutomatic ? wrapSystemNote(automaticNote) : null
  switch (message.kind) {
    case 'handoff-request':
      return {
        text: await renderMagicPrompt('session.reviewHandoff.visible'),
        note: wrapSystemNote(await renderMagicPrompt('session.reviewHandoff.instructions')),
      }
    // Compares with null, so an empty handoff still uses the prompt with a handoff.
    case 'first-review':
      return {
        text:
          message.handoff === null
            ? await renderMagicPrompt('session.reviewSessionWithoutHandoff.visible')
            : await renderMagicPrompt('session.reviewSession.visible', { handoff: message.handoff }),
        note: reviewerNote,
      }
    case 'response':
      return {
        text: await renderMagicPrompt('session.implementationResponseToReviewer.visible', { implementation_response: message.text }),
        note: reviewerNote,
      }
    case 'review':
      return { text: await renderMagicPrompt('session.reviewResponseToImplementer.visible', { review_response: message.text }), note: null }
  }
}

/**
 * Built from the shared `endMark`, so that what the reviewer is told to write can't drift from
 * that constant.
 */
const automaticNote = `Your answers go to the other agent as they are, and its answers come back to you, without a person in between. As soon as nothing is left that has to be mended, end your answer with a line that holds only this:
${endMark}`

/** The reviewer that a session has already, if it can go on: it must read the same files. */
export async function findReviewer(originalSessionId: string, directory: string): Promise<string | null> {
  // A missing original throws here, whereas a missing reviewer just gives null.
  const { reviewSessionID } = readMorvalenMetadata(await opencodeClient.getSession(originalSessionId, directory))
  if (!reviewSessionID) return null
  const reviewer = await opencodeClient.getSession(reviewSessionID, directory).catch(nullWhenUnknown)
  // The directory must be equal as text. An archived reviewer, or one with a revert pending, isn't
  // taken up again.
  const isUsable = reviewer !== null && reviewer.directory === directory && reviewer.time.archived === undefined && !reviewer.revert
  return isUsable && readMorvalenMetadata(reviewer).kind === 'review' ? reviewSessionID : null
}
