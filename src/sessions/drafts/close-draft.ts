import { deleteChatDirectory } from '../directories/chat-directories'
import { changeRuntimeMemory } from '../session-memory'
import { keepDraftChoice } from './draft-choice'
import { emptyDraft, useSessionUiStore } from '../session-ui-store'

/** The folder that was made for a chat goes with its draft. Nobody waits for that. */
export function dropPreparedChatDirectory(): void {
  const { preparedChatDirectory } = useSessionUiStore.getState().newSessionDraft
  if (preparedChatDirectory) deleteChatDirectory(preparedChatDirectory).catch(() => {})
}

/** Does nothing more when the draft is closed and empty already. */
export function closeNewSessionDraft(): void {
  keepDraftChoice()
  dropPreparedChatDirectory()
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const { draftId, open, target: _target, projectContextPins: _pins, ...content } = draft
  if (!open && Object.values(content).every((value) => !value)) return
  const closed = { ...emptyDraft, draftId }
  useSessionUiStore.setState({ newSessionDraft: closed })
  changeRuntimeMemory({ draft: closed })
}
