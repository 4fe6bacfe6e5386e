import type { FileDiffInfo } from '@opencode/client'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { getMagicPromptDefaultTemplate, renderMagicPrompt } from '../../config/magic-prompts'
import { isPathWithin } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { keepIfSame } from '../../sync/same-content'
import { useSessionMessageList } from '../../sync/message-hooks'
import { listTurnFiles, type ReviewFile } from './review-files'

type Answer = { turn: string; diffs: FileDiffInfo[]; failure?: string }

/** `earlier`: of a turn that stays on screen although there is a newer one. */
type Answers = { last: Answer | null; earlier: Answer | null }

const unread: Answers = { last: null, earlier: null }

export type TurnFiles = {
  /** Null while they are being read for the first time. */
  files: ReviewFile[] | null
  /** Null until the agent has answered anything. */
  id: string | null
  failure?: string
  reload: () => void
  /** Of an earlier turn: it stays until the next one has changed files, too, and nobody is at work in its list. */
  earlier: { id: string; files: ReviewFile[] } | null
  /** Gives up the earlier one. */
  showLast: () => void
}

/** The first of these that somebody may go on reading while there is a newer turn. One that was taken back is gone. */
function findEarlier(turn: string, ...known: (Answer | null)[]): Answer | null {
  const [session] = turn.split(' ')
  return known.find((answer) => answer && answer.diffs.length > 0 && answer.turn.startsWith(`${session} `) && answer.turn < turn) ?? null
}

/**
 * What the agent changed since the last message that it has answered, in the chat on screen. What was taken back doesn't count, nor
 * does what it wrote for a reviewer, for which it changes nothing.
 */
export function useTurnFiles(directory: string, isVisible: boolean, isListInUse: (turn: string) => boolean): TurnFiles {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const messages = useSessionMessageList(sessionId, directory, { enabled: isVisible, suspendPartUpdates: true })
  const { from, progress } = findLastTurn(messages, useHandoffRequest())
  const turn = sessionId && from ? `${sessionId} ${from}` : null
  const [{ last, earlier }, setAnswers] = useState(unread)
  const [attempt, setAttempt] = useState(0)
  const isInUse = useEffectEvent(isListInUse)

  useEffect(() => {
    if (!isVisible || !sessionId || !from || !turn) return
    const runtime = captureRuntime()
    let newest: object | null = null
    const read = async () => {
      const own = (newest = {})
      const next = await opencodeClient.getSessionTurnDiff(sessionId, from, directory).then(
        (diffs): Answer => ({ turn, diffs }),
        (error: unknown) => explainFailure(error),
      )
      if (newest !== own || !runtime.isCurrent()) return
      const mustStay = isInUse(turn)
      setAnswers(({ last, earlier }) => {
        // What was read before is better than nothing.
        const failed = (failure: string): Answer => ({ turn, diffs: last?.turn === turn ? last.diffs : [], failure })
        const answer = typeof next === 'string' ? failed(next) : keepIfSame(last ?? undefined, next)
        if (mustStay) return { last: answer, earlier: findEarlier(turn, earlier, last) }
        return { last: answer, earlier: answer.diffs.length === 0 ? findEarlier(turn, last, earlier) : null }
      })
    }
    void read()
    const stop = onGitRefreshHint(({ directory: changed }) => {
      if (isPathWithin(changed, directory) || isPathWithin(directory, changed)) void read()
    })
    return () => {
      newest = null
      stop()
    }
  }, [isVisible, sessionId, directory, from, progress, turn, attempt])

  const known = last?.turn === turn ? last : null
  const files = useMemo(() => (known ? listTurnFiles(known.diffs, directory) : turn ? null : []), [known, turn, directory])
  const before = turn ? findEarlier(turn, earlier, last) : null
  return {
    files,
    id: turn,
    failure: known?.failure,
    reload: () => setAttempt((count) => count + 1),
    earlier: useMemo(() => before && { id: before.turn, files: listTurnFiles(before.diffs, directory) }, [before, directory]),
    showLast: () => setAnswers({ last: known, earlier: null }),
  }
}

/** `from`: the message that the user began it with. `progress`: another one after each step, when more may have changed. */
type Turn = { from?: string; progress?: string }

function findLastTurn(messages: readonly MessageWithParts[], handoffRequest: string): Turn {
  const end = messages.findLastIndex(({ info }) => info.role === 'assistant')
  const begin = messages.slice(0, Math.max(0, end)).findLastIndex(({ info }) => info.role === 'user')
  const isHandoff = messages[begin]?.parts.some((part) => part.type === 'text' && part.text.trim() === handoffRequest)
  if (isHandoff) return findLastTurn(messages.slice(0, begin), handoffRequest)
  const last = messages[end]?.info
  return { from: messages[begin]?.info.id, progress: last && `${last.id} ${last.time.completed}` }
}

const handoffPrompt = 'session.reviewHandoff.visible'

/** The words of the handoff prompt, which the user may have changed. */
function useHandoffRequest(): string {
  const [text, setText] = useState(() => getMagicPromptDefaultTemplate(handoffPrompt))
  useEffect(() => void renderMagicPrompt(handoffPrompt).then(setText), [])
  return text.trim()
}
