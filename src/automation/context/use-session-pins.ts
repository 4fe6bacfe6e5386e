/*
 * Tells whether a note or plan is pinned for the chat on screen, and switches that pin. An open
 * draft takes its pins from the UI store, an existing session from its metadata, and both go
 * through the same check. An item can also carry a pin of its own, which counts whatever the
 * chat's lists say, so unpinning may have to change two places.
 */
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { setDraftProjectContextPin } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { translateNow } from '../../i18n/translate-now'
import { pinSessionKnowledgeItem } from '../../sync/session-knowledge'
import { toast } from '../../ui/toast'
import { projectContextOf } from './project-context-store'

type Pinnable = { id: string; pinned: boolean }

export type SessionPins = {
  isPinned(kind: 'note' | 'plan', item: Pinnable): boolean
  toggle(kind: 'note' | 'plan', item: Pinnable): Promise<void>
}

/** Which notes and plans the agent of the chat on screen is told, or that of its draft. */
export function useSessionPins(directory: string, projectId: string): SessionPins {
  // Null while a draft is open, even if a session is still current: reading and writing below then
  // both go to the draft.
  const sessionId = useSessionUiStore(({ currentSessionId, newSessionDraft }) => (newSessionDraft.open ? null : currentSessionId))
  const draftPins = useSessionUiStore(({ newSessionDraft }) => newSessionDraft.projectContextPins)
  const session = useGlobalSessions(({ entityById }) => (sessionId ? entityById.get(sessionId) : undefined))
  const pins = sessionId ? readMorvalenMetadata(session).project_context_pins : draftPins
  const isPinned: SessionPins['isPinned'] = (kind, { id, pinned }) => {
    // The lists are keyed by the plural, so 'note' is looked up under 'notes'. Anything but an
    // array counts as no pins.
    const ids: unknown = pins?.[`${kind}s`]
    return pinned || (Array.isArray(ids) && ids.includes(id))
  }
  return {
    isPinned,
    async toggle(kind, item) {
      const isWanted = !isPinned(kind, item)
      const failed = (error: unknown) => void toast.failure(translateNow('rightSidebar.contextNotesTodo.pin.failed'), error)
      // The item's own pin has to go too, or isPinned would stay true after the chat's pin is
      // removed. A failure is shown and the step below still runs.
      if (item.pinned) {
        const context = projectContextOf(projectId)
        await (kind === 'note' ? context.setNotePinned(item.id, false) : context.setPlanPinned(item.id, false)).catch(failed)
      }
      if (!sessionId) return setDraftProjectContextPin(kind, item.id, isWanted)
      await pinSessionKnowledgeItem(directory, sessionId, kind, item.id, isWanted).catch(failed)
    },
  }
}
