import { useEffect, useState } from 'react'
import type { MorvalenMetadata } from '../../contract/sessions'
import { isRecord } from '../../lib/is-record'
import { summarizeMarkdown } from '../../lib/markdown-summary'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useUIStore } from '../../shell/ui-store'
import { useSessionBusy, useSessionRecordSelector, useSessionStatus, useSessionStatusReady } from '../../sync/sync-hooks'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'
import { isOfLastTurn } from './session-work'

// What the server notes after a finished turn: where the work stands, and what could be asked next.

export type SessionAssist = NonNullable<MorvalenMetadata['assist']>

type Id = string | null | undefined

function readSessionAssist(session: Pick<SessionRecord, 'metadata'> | null | undefined): SessionAssist | null {
  const entry: unknown = readMorvalenMetadata(session).assist
  if (!isRecord(entry)) return null
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  const generatedAt = typeof entry.generatedAt === 'number' ? entry.generatedAt : 0
  const assist = { recap: text(entry.recap), suggestion: text(entry.suggestion), forMessageID: text(entry.forMessageID), generatedAt }
  return assist.forMessageID && (assist.recap || assist.suggestion) ? assist : null
}

/** Null once the session has gone on, or back. */
export function getSessionAssistSuggestion(
  session: Pick<SessionRecord, 'metadata' | 'revert' | 'time'> | null | undefined,
): SessionAssist | null {
  const assist = readSessionAssist(session)
  return session && assist && !session.revert?.messageID && isOfLastTurn(assist, session) ? assist : null
}

/** Known to be idle: after a reload a session has no status at first, whether or not it works. */
export function useSessionIdle(sessionId: Id, directory: Id): boolean {
  const status = useSessionStatus(sessionId, directory)
  const isKnown = useSessionStatusReady(directory, sessionId)
  return status ? status.type === 'idle' : isKnown
}

/** Also from the moment of sending on, before the server says so. */
function useSessionWorking(sessionId: Id, directory: Id): boolean {
  const status = useSessionStatus(sessionId, directory)
  return useSessionBusy(sessionId) || (status !== undefined && status.type !== 'idle')
}

const selectSuggestion = (session: SessionRecord | undefined) => getSessionAssistSuggestion(session)?.suggestion || null

// Both stand above the message field, and what comes there pushes up the conversation. So they don't wait until it is known that the
// session rests: it hardly ever works when a window begins with it.

/** The prompt that could come next; none while the session works. */
export function useSessionSuggestion(sessionId: Id, directory: Id): string | null {
  const suggestion = useSessionRecordSelector(sessionId, directory, selectSuggestion)
  const isEnabled = useUIStore((state) => state.sessionSuggestionEnabled)
  return !useSessionWorking(sessionId, directory) && isEnabled ? suggestion : null
}

/** Whoever has just read the answer needs no recap of it. */
const recapDelay = 60_000

const isAway = () => document.visibilityState === 'hidden' || !document.hasFocus()

const selectRecap = (session: SessionRecord | undefined) => summarizeMarkdown(getSessionAssistSuggestion(session)?.recap ?? '') || null
const selectIdleTime = (session: SessionRecord | undefined) => session?.time.idle ?? 0

/** Where the work stands, for those who come back to it; none while the session works. Each session has its own view of it. */
export function useSessionRecap(sessionId: Id, directory: Id): string | null {
  const recap = useSessionRecordSelector(sessionId, directory, selectRecap)
  const dueTime = useSessionRecordSelector(sessionId, directory, selectIdleTime) + recapDelay
  const isEnabled = useUIStore((state) => state.sessionRecapEnabled)
  const isWorking = useSessionWorking(sessionId, directory)
  const [openedAt] = useState(() => Date.now())
  const [reached, setReached] = useState(0)
  useEffect(() => {
    // Under the eyes of somebody who still reads, the text would jump.
    const showUnseen = () => Date.now() >= dueTime && isAway() && setReached(dueTime)
    const timer = setTimeout(showUnseen, dueTime - Date.now())
    const stopped = new AbortController()
    window.addEventListener('blur', showUnseen, stopped)
    document.addEventListener('visibilitychange', showUnseen, stopped)
    return () => {
      clearTimeout(timer)
      stopped.abort()
    }
  }, [dueTime])
  return !isWorking && isEnabled && (dueTime <= openedAt || reached === dueTime) ? recap : null
}

/** For every window. Rejects when the server refuses. */
export async function dismissSessionSuggestion(sessionId: string): Promise<void> {
  await updateSessionMetadata(sessionId, null, (metadata) => {
    const { assist, ...own } = readMorvalenMetadata({ metadata })
    return isRecord(assist) ? { ...metadata, morvalen: { ...own, assist: { ...assist, suggestion: undefined } } } : metadata
  })
}
