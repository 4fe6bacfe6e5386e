import type { FileDiffInfo } from '@opencode/client'
import { useEffect, useMemo, useState } from 'react'
import { findFilesChangedOnlyByOthers } from '../../kit/diffs/files-of-others'
import { useKeptState } from '../../kit/use-kept-state'
import { oneAtATimeByKey } from '../../lib/in-turn'
import { isPathWithin, resolvePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { AssistantMessage, MessageWithParts } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { keepIfSame } from '../../sync/same-content'
import { useSessionMessageList } from '../../sync/message-hooks'
import { getSessionStatusType, readSessionMessages } from '../../sync/sync-reads'
import { listTurnFiles, type ReviewFile } from './review-files'

const none: ReviewFile[] = []
const noMessages: ReadonlySet<string> = new Set()

export const sessionOfTurn = (id: string | null) => id?.split(' ')[0]

type Answer = { turn: string; diffs: FileDiffInfo[]; failure?: string }

export type TurnFiles = {
  /** Null while they are being read for the first time. */
  files: ReviewFile[] | null
  /** Until then those of the turn before: without them, the field of a comment would go while somebody writes. */
  shown: ReviewFile[] | null
  /** Of the last turn, whether it changed anything or not. Null until the agent has answered. */
  id: string | null
  /** Names the chat and its last turn that changed anything. A new session is the same chat as the draft that it was made of. */
  work: string
  failure?: string
  reload: () => void
  /** Whether nothing was changed after this answer of the chat: then they are the changes of its turn, if it has any. */
  areOf: (message: string) => boolean
}

/**
 * What the agent changed in the last turn of the chat on screen that changed anything: whoever asks about its changes still has them
 * in front of them. What was taken back doesn't count.
 */
export function useTurnFiles(directory: string, isVisible: boolean): TurnFiles {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const chat = useSessionUiStore(({ currentSessionId, materializedDraftSessionId, newSessionDraft }) =>
    currentSessionId === materializedDraftSessionId ? newSessionDraft.draftId : currentSessionId,
  )
  const messages = useSessionMessageList(sessionId, directory, { enabled: isVisible, suspendPartUpdates: true })
  const last = findLastTurn(messages, () => true)
  // Answers during which only other sessions have changed something.
  const [ofOthers, setOfOthers] = useKeptState<ReadonlySet<string>>('answers of others', noMessages)
  const changing = findLastTurn(messages, (message) => hasChanged(message) && !ofOthers.has(message.id))
  const { from, progress, end } = changing.from ? changing : last
  const idOf = (message?: string) => (sessionId && message ? `${sessionId} ${message}` : null)
  const turn = idOf(from)
  const [answer, setAnswer] = useState<Answer | null>(null)
  const [attempt, setAttempt] = useState(0)
  const [inTurn] = useState(oneAtATimeByKey)

  useEffect(() => {
    if (!isVisible || !sessionId || !from || !turn) return
    const runtime = captureRuntime()
    let newest: object | null = null
    const read = () => {
      const own = (newest = {})
      // Over a slow line agents take the next step before this is answered: what comes late is shown all the same.
      return inTurn(sessionId, async () => {
        if (newest !== own) return
        const answers = listAnswersTo(sessionId, from)
        const next = await Promise.all([
          opencodeClient.getSessionTurnDiff(sessionId, from, directory),
          findFilesChangedOnlyByOthers(directory, answers),
        ]).catch((error: unknown) => explainFailure(error))
        if (!runtime.isCurrent() || useSessionUiStore.getState().currentSessionId !== sessionId) return
        // What was read before is better than nothing.
        if (typeof next === 'string') {
          return setAnswer((known) => ({ turn, diffs: known?.turn === turn ? known.diffs : [], failure: next }))
        }
        const [all, others] = next
        const diffs = all.filter(({ file }) => !others.has(resolvePath(directory, file)))
        const misleading = answers.filter((message) => hasChanged(message) && !ofOthers.has(message.id))
        // The turn before it is the last one that changed anything.
        if (all.length > 0 && diffs.length === 0 && misleading.length > 0) {
          setOfOthers((known) => new Set([...known, ...misleading.map(({ id }) => id)]))
        } else setAnswer((known) => keepIfSame(known ?? undefined, { turn, diffs }))
      })
    }
    void read()
    const stop = onGitRefreshHint(({ directory: changed }) => {
      // What is done after the turn is no part of it.
      if (getSessionStatusType(sessionId) === 'idle') return
      if (isPathWithin(changed, directory) || isPathWithin(directory, changed)) void read()
    })
    return () => {
      newest = null
      stop()
    }
  }, [isVisible, sessionId, directory, from, progress, turn, attempt, inTurn, ofOthers, setOfOthers])

  const known = answer?.turn === turn ? answer : null
  const listed = useMemo(() => answer && listTurnFiles(answer.diffs, directory), [answer, directory])
  const files = known ? listed : turn ? null : none
  const shown = files ?? (answer && sessionOfTurn(answer.turn) === sessionId ? listed : null)
  return {
    files,
    shown,
    id: idOf(last.from),
    work: `${chat} ${changing.from}`,
    failure: known?.failure,
    reload: () => setAttempt((count) => count + 1),
    areOf: (message) => messages.findIndex(({ info }) => info.id === message) >= end,
  }
}

const hasChanged = ({ snapshot }: AssistantMessage) => Boolean(snapshot?.files?.length)

function listAnswersTo(sessionId: string, prompt: string): AssistantMessage[] {
  const messages = readSessionMessages(sessionId)
  const begin = messages.findIndex(({ id }) => id === prompt) + 1
  const end = messages.findIndex(({ role }, index) => index >= begin && role === 'user')
  return messages.slice(begin, end < 0 ? undefined : end).filter((message) => message.role === 'assistant')
}

/**
 * `from`: the message that the user began it with. `progress`: another one after each step, when more may have changed. `end`: the place of
 * its last answer.
 */
type Turn = { from?: string; progress?: string; end: number }

function findLastTurn(messages: readonly MessageWithParts[], counts: (answer: AssistantMessage) => boolean): Turn {
  const end = messages.findLastIndex(({ info }) => info.role === 'assistant' && counts(info))
  const begin = messages.slice(0, Math.max(0, end)).findLastIndex(({ info }) => info.role === 'user')
  const last = messages[end]?.info
  return { from: messages[begin]?.info.id, progress: last && `${last.id} ${last.time.completed}`, end }
}
