import { useEffect, useRef, useState } from 'react'
import type { TranslationKey, Translate } from '../../i18n/translate'
import { formatTokenCount } from '../../i18n/token-count'
import { translateServerWords } from '../../i18n/write-server-text'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { readSessionGoal, type SessionGoal } from '../../sessions/metadata/session-goal'
import { useUIStore } from '../../shell/ui-store'
import { keepIfSame } from '../../sync/same-content'
import { type GoalPlace, readObjective } from './goal-actions'

/** Null without one, and while goals are switched off. */
export function useSessionGoal(sessionId: string | null): SessionGoal | null {
  const isOn = useUIStore((state) => state.sessionGoalEnabled)
  const metadata = useGlobalSessions(({ entityById }) => (sessionId ? entityById.get(sessionId)?.metadata : undefined))
  const known = useRef<SessionGoal | null>(null)
  // oxlint-disable-next-line react/refs -- so that the same goal is the same object
  return isOn ? (known.current = keepIfSame(known.current, readSessionGoal({ metadata }))) : null
}

/** By session and goal. `asOf`: when the goal was changed last. */
const kept = new Map<string, { asOf: number; text: string }>()
const mostKept = 50

/** Null until it is there; undefined where it can't be read. What was read before stays while it is read anew. */
export function useObjective(place: GoalPlace, goal: SessionGoal | null): string | null | undefined {
  const key = goal?.objectiveFile ? `${place.sessionId}:${goal.id}` : null
  const asOf = goal?.updatedAt ?? 0
  const [, setRead] = useState<object>()
  const [unreadKey, setUnreadKey] = useState('')
  const { sessionId, directory } = place
  useEffect(() => {
    if (key === null || kept.get(key)?.asOf === asOf) return undefined
    let isCurrent = true
    readObjective({ sessionId, directory }, { objective: '', objectiveFile: true }).then(
      (text) => {
        if (kept.size >= mostKept) kept.delete(kept.keys().next().value!)
        kept.set(key, { asOf, text })
        if (isCurrent) setRead({})
      },
      () => isCurrent && setUnreadKey(key),
    )
    return () => {
      isCurrent = false
    }
  }, [key, asOf, sessionId, directory])
  if (key === null) return goal?.objective ?? null
  return kept.get(key)?.text ?? (key === unreadKey ? undefined : null)
}

// ---- how it stands

const knownReasons: Record<string, TranslationKey> = {
  aborted: 'chat.goal.reason.aborted',
  reverted: 'chat.goal.reason.reverted',
  archived: 'chat.goal.reason.archived',
  'paused in fork': 'chat.goal.reason.forked',
}

/** Why it doesn't go on; empty when that needs no words. */
export function describeReason({ status, statusReason }: SessionGoal, t: Translate): string {
  if (status === 'active' || status === 'complete') return ''
  const known = knownReasons[statusReason]
  return known ? t(known) : translateServerWords(statusReason)
}

export function describeUsage({ tokenBudget, tokensUsed }: SessionGoal, t: Translate): string {
  const used = formatTokenCount(tokensUsed)
  if (tokenBudget) return t('chat.goal.usage.tokensWithBudget', { used, budget: formatTokenCount(tokenBudget) })
  return tokensUsed > 0 ? t('chat.goal.usage.tokens', { used }) : ''
}
