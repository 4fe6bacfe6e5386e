import { useMemo, useSyncExternalStore } from 'react'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { findOpenSide, pendingSideId } from '../btw-panel-store'
import { useChatScope, usePinnedChatScope } from '../chat-scope'
import { chatsProjectId } from '../directories/chat-directories'
import { getChatDirectory, useChatDirectory } from '../directories/chat-directory'
import { useSessionUiStore } from '../session-ui-store'
import { type DraftIdentity, draftKey } from './composer-drafts'
import type { ContextDraftTarget } from './context-drafts-store'

// Which message field takes a text, a picture or a quote. Whoever hands something over asks here at the press, and keeps the answer
// through every wait: by then the window may show another chat.

/** Where the parts of one composer's next message are kept. */
export type ContentPlace = { identity: DraftIdentity; contextTarget: ContextDraftTarget }

/** In place of a folder, for what is typed before the window shows any chat. */
const nowhere = 'morvalen:nowhere'

export const isNowhere = ({ directory }: DraftIdentity) => directory === nowhere

export function sessionContentPlace(identity: DraftIdentity & { sessionId: string }): ContentPlace {
  const { runtimeKey, directory, sessionId } = identity
  return { identity, contextTarget: { runtimeKey, directory, sessionKey: sessionId } }
}

type Chat = {
  runtimeKey: string
  sessionId: string | null
  /** The folder in which the session is shown. */
  shownIn: string | null
  /** The folder that the panels beside the chat are about. */
  directory: string
  /** Null: no new session is being written. */
  draftTarget: 'chat' | 'project' | null
}

function placeOfChat({ runtimeKey, sessionId, shownIn, directory, draftTarget }: Chat): ContentPlace {
  if (sessionId) {
    const identity = { runtimeKey, directory: normalizePath(shownIn) || directory, sessionId }
    return { identity, contextTarget: { runtimeKey, directory, sessionKey: sessionId } }
  }
  // A chat gets its folder only with its first message.
  const folder = draftTarget === null ? nowhere : draftTarget === 'chat' ? chatsProjectId : directory
  return { identity: { runtimeKey, directory: folder, sessionId }, contextTarget: { runtimeKey, directory, sessionKey: 'draft' } }
}

/** Of the chat that the component is part of, without its side conversation. It keeps its identity while it says the same. */
export function useChatContentPlace(): ContentPlace {
  const runtimeKey = useSyncExternalStore(onRuntimeEndpointChanged, getRuntimeKey)
  const { sessionId, directory: shownIn } = useChatScope()
  const isPinned = usePinnedChatScope() !== null
  const directory = normalizePath(useChatDirectory())
  const draftTarget = useSessionUiStore(({ newSessionDraft: { open, target } }) => (!sessionId && !isPinned && open ? target : null))
  return useMemo(
    () => placeOfChat({ runtimeKey, sessionId, shownIn, directory, draftTarget }),
    [runtimeKey, sessionId, shownIn, directory, draftTarget],
  )
}

/** Of the chat in the main column: what is for that session itself, and not for a question on the side. */
export function findMainChat(): ContentPlace {
  const { currentSessionId: sessionId, currentSessionDirectory: shownIn, newSessionDraft: draft } = useSessionUiStore.getState()
  const directory = normalizePath(getChatDirectory())
  return placeOfChat({ runtimeKey: getRuntimeKey(), sessionId, shownIn, directory, draftTarget: draft.open ? draft.target : null })
}

/** Of a session itself, whatever the window shows. */
export function findChatOf(sessionId: string, directory: string | null | undefined): ContentPlace {
  const shown = findMainChat()
  if (shown.identity.sessionId === sessionId) return shown
  return sessionContentPlace({ runtimeKey: getRuntimeKey(), directory: normalizePath(directory), sessionId })
}

/** What the message field of the main column writes to: while a side conversation is unfolded, that. */
export function findMainComposer(): ContentPlace {
  const chat = findMainChat()
  const { sessionId } = chat.identity
  const side = sessionId && findOpenSide(sessionId)
  return side ? placeOfSide(chat, side) : chat
}

/** `side`: the side conversation's session, once there is one. Until then its composer stays the one that it would come back to. */
export function placeOfSide({ identity }: ContentPlace, side: { sessionId: string | null; directory: string | null }): ContentPlace {
  const { runtimeKey, directory: folder, sessionId } = identity
  const directory = normalizePath(side.sessionId && side.directory) || folder
  return sessionContentPlace({ runtimeKey, directory, sessionId: side.sessionId ?? pendingSideId(sessionId ?? '') })
}

// ---- the composer in use

let used: ContentPlace | null = null

/** The user has turned to this composer. */
export function noteUsedComposer({ identity, contextTarget }: ContentPlace): void {
  used = { identity, contextTarget }
}

export const isUsedComposer = ({ identity }: ContentPlace) => used !== null && draftKey(used.identity) === draftKey(identity)

/** For what is begun outside of every chat and is about none, such as marks on a page: it goes on in the message that was being written. */
export function findUsedComposer(): ContentPlace {
  return used ?? findMainComposer()
}
