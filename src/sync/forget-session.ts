import { getRuntimeKey } from '../runtime/endpoint'

/** What is forgotten with a deleted session, in this order. */
const forgettingOrder = [
  'reading-aloud',
  'queued-messages',
  'folders',
  'sidebar-selection',
  'panel-tabs',
  // What is being written goes on elsewhere, with its comments, if somebody else deletes the session.
  'composer-draft',
  'comment-drafts',
  'open-comments',
  'prompt-history',
  'model-choices',
] as const

export type ForgettingPlace = (typeof forgettingOrder)[number]
export type DeletedSession = { runtimeKey: string; directory: string; sessionId: string }

/** The user deletes them in this window, and knows what goes with them. */
export const ownDeletions = new Set<string>()
/** All that this page has forgotten. */
const forgotten = new Set<string>()

export const isForgottenSession = (sessionId: string) => forgotten.has(sessionId)

type Forget = (session: DeletedSession) => void

const forgetters = new Map<ForgettingPlace, Forget[]>()

/** Each store that keeps something for a session enters how it forgets it. Several may share a place in the order. */
export function registerSessionForgetting(place: ForgettingPlace, forget: Forget): void {
  forgetters.set(place, [...(forgetters.get(place) ?? []), forget])
}

/** Harmless when repeated: the window that deletes a session hears of the deletion, too. */
export function forgetDeletedSession(session: DeletedSession): void {
  const { runtimeKey, directory, sessionId } = session
  if (runtimeKey !== getRuntimeKey() || !directory || directory === 'global' || !sessionId) return
  forgotten.add(sessionId)
  for (const place of forgettingOrder) {
    for (const forget of forgetters.get(place) ?? []) {
      try {
        forget(session)
      } catch (error) {
        console.error(`Failed to forget the ${place} of a deleted session:`, error)
      }
    }
  }
}
