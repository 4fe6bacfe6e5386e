import { create } from 'zustand'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import { createQuestion } from '../../ui/dialogs/question'
import type { FindFocus } from '../../ui/row-focus'

export type RemovalMode = 'archive' | 'delete'

/** What a removal would cost. */
export type RemovalLoss = {
  /** All that goes. */
  sessionIds: readonly string[]
  /** The sessions that are at work, and are stopped. */
  runIds: readonly string[]
}

export type WorktreeRemoval = {
  worktree: WorktreeMetadata
  /** The sessions that work in the worktree: they are archived with it. */
  sessions: readonly Pick<SessionRecord, 'id' | 'title' | 'parentID'>[]
}

export type SessionQuestion = {
  /** Where the focus goes when what asked has gone with the sessions. */
  findFocus?: FindFocus
  /** The question was answered, but there is more to lose by now than it said. */
  hasChanged?: boolean
} & (
  | ({ kind: 'session'; mode: RemovalMode; session: SessionRecord; descendantIds: readonly string[] } & RemovalLoss)
  /** `chosen`: as they were when the user chose them. */
  | ({ kind: 'bulk'; mode: RemovalMode; chosen: readonly SessionRecord[] } & RemovalLoss)
  | { kind: 'folder'; scopeKey: string; folderId: string; folderName: string; sessionCount: number; subFolderIds: readonly string[] }
  | ({ kind: 'worktree' } & WorktreeRemoval)
  | { kind: 'export'; session: SessionRecord; descendantCount: number }
)

/**
 * The one question that the window asks before something goes. It outlives the rows and tabs that raised it, and whoever carries
 * it out looks again first: only what was named goes, else it is asked anew. `count` tells one question from the next.
 */
export const useSessionQuestion = create<{ question: SessionQuestion | null; count: number }>()(() => ({ question: null, count: 0 }))

/** Its place among all that the window asks: no other question lies down over it, nor it over another one. */
const turn = createQuestion<string, null>(null)
export const useIsItsTurn = (): boolean => turn.useRequest() !== null
let place: AbortController | null = null

/** In the place of the one that is open, if any. */
export function askQuestion(question: SessionQuestion): void {
  useSessionQuestion.setState(({ count }) => ({ question, count: count + 1 }))
  if (place) return
  const own = new AbortController()
  place = own
  void turn.ask(question.kind, own.signal).then(() => place === own && dismissQuestion())
}

export function dismissQuestion(): void {
  const left = place
  place = null
  useSessionQuestion.setState({ question: null })
  left?.abort()
}
