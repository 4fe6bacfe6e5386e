import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { useSelectionStore } from '../../config/choices/selection-store'
import { readFolderChoice, rememberSessionChoice, type SendChoice } from '../../config/choices/send-choice'
import { forgetSentChoice, noteSentChoice } from '../../config/choices/sent-choices'
import { isAgentMissing } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { isAutoModel } from '../../contract/auto-model'
import { withCode } from '../../lib/error-code'
import { dropUnseenLetters } from '../../lib/hidden-characters'
import { createMessageId } from '../../lib/message-id'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { getDirectoryAvailability } from '../../runtime/opencode/directory-availability'
import { NotSentError } from '../../runtime/opencode/errors'
import type { FileToSend } from '../../runtime/opencode/prompt-files'
import { promptHistorySessionKey, usePromptHistoryStore } from '../../sessions/drafts/prompt-history-store'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { findSessionProjectRoot } from '../../sessions/directories/session-project'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { returnFromArchive } from '../../sessions/operations/return-from-archive'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { clearRecordedSessionError } from '../../sync/activity/session-errors'
import { findSession, listAncestors } from '../../sync/session-family'
import { awaitOpenCodeConnection } from '../../sessions/sending/await-connection'
import { syncSessionKnowledge } from '../../sync/session-knowledge'
import { dispatchSessionInput } from './dispatch-input'
import type { SendPlace } from './failed-sends'
import type { MessageToSend, SendAttachment } from './send-types'
import { createSessionFromDraft, type DraftedSession } from './session-from-draft'

/** The one road on which input leaves the window. It shows no failure: that is the caller's, who still has the text. */
export async function sendMessage(message: MessageToSend): Promise<void> {
  const { session: place, inputMode } = message
  const isDraft = !('runtimeKey' in place)
  const agent = message.choice.agent?.trim() || (isDraft && readFolderChoice(place.directoryOverride)?.agent) || undefined
  const choice = { ...message.choice, agent }
  const { sessionId } = place
  // A shell command changes neither.
  if (!sessionId || (inputMode === 'shell' && !isDraft)) return send({ ...message, choice })
  const id = createMessageId('choice')
  noteSentChoice(sessionId, id, choice)
  try {
    await send({ ...message, choice })
  } catch (error) {
    forgetSentChoice(sessionId, id)
    throw error
  }
}

async function send(message: MessageToSend): Promise<void> {
  const {
    session: place,
    choice,
    text,
    inputMode,
    attachments = [],
    parts = [],
    delivery,
    skills,
    retry,
    historySubmissions = [],
    onProgress,
  } = message
  const runtimeKey = 'runtimeKey' in place ? place.runtimeKey : getRuntimeKey()
  assertRuntimeUnchanged(runtimeKey)
  // Lost again, perhaps, while the message waited for a worktree.
  await awaitOpenCodeConnection()
  // A refused draft leaves no empty session behind.
  const draftFolder = 'runtimeKey' in place ? null : place.directoryOverride
  if (draftFolder && inputMode !== 'shell') await assertProviderExists(choice, draftFolder)
  const session = 'runtimeKey' in place ? enterSession(place, choice) : await createSessionFromDraft(choice, place)
  if (!session) throw new NotSentError('Message was not sent because no session is open.')
  const { sessionId, directory } = session
  onProgress?.({ sessionId, directory })
  await assertAgentExists(session.agent, directory)
  if (inputMode !== 'shell') await assertProviderExists(choice, directory)
  await leaveArchive(sessionId)
  assertRuntimeUnchanged(runtimeKey)
  beforeSessionSend(sessionId, 'isUnseen' in place && place.isUnseen === true)
  const historyKey = promptHistorySessionKey(runtimeKey, directory, sessionId)
  await dispatchSessionInput({
    runtimeKey,
    sessionId,
    directory,
    content: dropUnseenLetters(text),
    ...choice,
    agent: session.agent,
    agentMentionName: message.agentMention,
    inputMode,
    delivery,
    skills,
    retry,
    files: attachments.map(toFilePart),
    additionalParts: parts.map((part) => ({
      text: dropUnseenLetters(part.text),
      metadata: part.metadata,
      files: part.attachments?.map(toFilePart),
    })),
    knowledgeSync: inputMode !== 'shell' && directory ? syncSessionKnowledge(directory, sessionId) : undefined,
    appendSubmissions: () => historyKey && usePromptHistoryStore.getState().appendSubmissions(historyKey, historySubmissions),
    onShown: () => onProgress?.({ sessionId, directory, isShown: true }),
    onAttempt: (attempt) => onProgress?.({ sessionId, directory, attempt }),
  })
}

function enterSession({ sessionId, directory }: SendPlace, choice: SendChoice): DraftedSession {
  const saved = useSelectionStore.getState().getSessionAgentSelection(sessionId)
  // Since the press the user may have chosen another one for the next message.
  if (!saved) rememberSessionChoice(sessionId, choice)
  const agent = choice.agent ?? saved ?? undefined
  return { sessionId, directory: normalizeCandidatePath(directory ?? getDirectoryForSession(sessionId)), agent }
}

/** In place of an agent that was renamed or deleted OpenCode may take another, which is perhaps allowed more. */
async function assertAgentExists(agent: string | undefined, directory: string | null | undefined): Promise<void> {
  if (await isAgentMissing(agent, directory)) {
    throw new NotSentError(`The agent “${agent}” is no longer there. Choose another one for this session.`)
  }
}

/** In place of a provider that was disconnected OpenCode would take another, which nobody chose. */
async function assertProviderExists({ providerID, modelID }: SendChoice, directory: string | null | undefined): Promise<void> {
  const isMissing = () => {
    const providers = selectProvidersForDirectory(useConfigStore.getState(), directory)
    return providers.length > 0 && !providers.some(({ id }) => id === providerID)
  }
  if (!providerID || isAutoModel(providerID, modelID) || !isMissing()) return
  // The provider may be so new that this window doesn't know it yet.
  await loadProviders({ directory, source: 'sendMessage', fresh: true })
  if (isMissing()) throw withCode(new NotSentError('The provider of this model is no longer connected.'), 'provider-gone')
}

/** What the last run left on screen is over, and the session's tab stays. A session that nobody has opened gets none. */
function beforeSessionSend(sessionId: string, isUnseen: boolean): void {
  useSessionUiStore.getState().acknowledgeSessionAbort(sessionId)
  clearRecordedSessionError(sessionId)
  // A side conversation lives in its parent's panel.
  if (!isUnseen && readMorvalenMetadata(findSession(sessionId)).kind !== 'btw') useSessionTabsStore.getState().pinTab(sessionId)
}

/** In the archive nobody would see the agent work or ask. */
async function leaveArchive(sessionId: string): Promise<void> {
  // A session comes back with those that worked for it, and these never alone.
  const session = findSession([...listAncestors(sessionId)].at(-1) ?? sessionId)
  if (!session?.time.archived) return
  const root = normalizeCandidatePath(findSessionProjectRoot(session))
  const isElsewhere = root !== null && root !== normalizeCandidatePath(session.directory)
  // It would come back in the project's own folder, for which this message was not written.
  if (isElsewhere && (await getDirectoryAvailability(session.directory)) === 'missing') {
    throw withCode(new NotSentError('The folder of this session is gone.'), 'folder-gone')
  }
  await returnFromArchive(session)
}

function toFilePart({ mimeType, dataUrl, filename }: SendAttachment): FileToSend {
  return { mime: mimeType, url: dataUrl, filename }
}
