import type { TranslationKey } from '../../i18n/translate'
import type { SessionGoal } from './session-goal'

/** How a goal stands, in a word and a colour. */
export const goalLooks = {
  active: { tone: 'info', color: 'text-info', label: 'chat.goal.status.active' },
  paused: { tone: 'muted', color: 'text-muted-foreground', label: 'chat.goal.status.paused' },
  blocked: { tone: 'error', color: 'text-error', label: 'chat.goal.status.blocked' },
  budgetLimited: { tone: 'warning', color: 'text-warning', label: 'chat.goal.status.budgetLimited' },
  complete: { tone: 'success', color: 'text-success', label: 'chat.goal.status.complete' },
} as const satisfies Record<SessionGoal['status'], { tone: string; color: string; label: TranslationKey }>
