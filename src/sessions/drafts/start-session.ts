import { translateNow } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { setCurrentSession } from '../current-session'
import { chatDirectoryRootOf, deleteChatDirectory, prepareChatDirectory } from '../directories/chat-directories'
import { useSessionFoldersStore } from '../folders/session-folders-store'
import { createSession, type NewSessionRequest } from '../operations/create-session'
import { findProjectForDirectory } from '../projects/find-project'
import { useProjectsStore } from '../projects/projects-store'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'
import { checkDraftDirectory, repairDraftDirectory } from './draft-directory'
import { changeDraft, changeOpenDraft, isDraftShown } from './session-draft'
import { tellSessionStarted } from './started-sessions'

// What a draft needs once its first message is sent.

// ---- the folder of a chat

const preparations = new Map<string, Promise<string | null>>()

/** Makes the folder in which a chat will work, once a draft. Null for other drafts, and when the draft is gone by then. */
export function prepareChatDraftDirectory(): Promise<string | null> {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  if (!draft.open || draft.target !== 'chat') return Promise.resolve(null)
  if (draft.preparedChatDirectory) return Promise.resolve(draft.preparedChatDirectory)
  const key = `${captureRuntime().runtimeKey}:${draft.draftId}`
  const running = preparations.get(key)
  if (running) return running
  const preparation = prepare(draft.draftId).finally(() => preparations.delete(key))
  preparations.set(key, preparation)
  return preparation
}

async function prepare(draftId: number): Promise<string | null> {
  const runtime = captureRuntime()
  const directory = await prepareChatDirectory()
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  if (runtime.isCurrent() && draft.open && draft.draftId === draftId && draft.target === 'chat') {
    changeDraft({ preparedChatDirectory: directory })
    return directory
  }
  if (runtime.isCurrent()) deleteChatDirectory(directory).catch(() => {})
  return null
}

// ---- the draft becomes a session

type DraftedSession = Omit<NewSessionRequest, 'mode'> & {
  /** Called before the session shows, if it does. */
  onMade?(session: SessionRecord, isShown: boolean): void
}

/**
 * Makes a session in the place of the draft. Whoever has gone on to another chat by then stays there. Null when the draft
 * has another place by now.
 */
export async function createSessionFromDraftPlace(
  { reason, onMade, ...request }: DraftedSession = {},
  draft: NewSessionDraft = useSessionUiStore.getState().newSessionDraft,
): Promise<SessionRecord | null> {
  const runtime = captureRuntime()
  const { lastLoadedDirectory } = useSessionUiStore.getState()
  const isLeft = () => draft.open && !isDraftShown(draft)
  const check = await checkDraftDirectory(draft, request.directory ?? null)
  if (!runtime.isCurrent() || (check.status === 'aborted' && !isLeft())) return null
  if (check.status === 'gone') {
    // The message comes back into the draft, if that still shows.
    if (!isLeft()) changeOpenDraft({ hasLostWorktree: true })
    repairDraftDirectory(useSessionUiStore.getState().newSessionDraft).catch(() => {})
    throw new Error(translateNow('chat.missingFolder.draftTitle'))
  }
  const directory = check.status === 'ok' ? check.directory : draft.directoryOverride
  // From now on the folder is the session's: it must not go with the draft.
  if (directory && directory === useSessionUiStore.getState().newSessionDraft.preparedChatDirectory)
    changeDraft({ preparedChatDirectory: null })
  const session = await createSession({ ...request, directory, mode: 'background' })
  if (!session) return null
  onMade?.(session, !isLeft())
  if (!isLeft()) {
    setCurrentSession(session.id, session.directory || directory, reason)
    tellSessionStarted(session)
  }
  const place = directory ?? lastLoadedDirectory ?? session.directory
  if (draft.targetFolderId) {
    const { availableWorktreesByProject } = useSessionUiStore.getState()
    const scope = findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, place)?.scopeDirectory
    const scopeKey = chatDirectoryRootOf(place) ?? scope ?? place
    useSessionFoldersStore.getState().addSessionToFolder(scopeKey, draft.targetFolderId, session.id)
  }
  return session
}
