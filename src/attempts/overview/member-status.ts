import type { Activity } from '../../chat/work-status/subagents'
import { findRunState, type RunState } from '../../chat/work-status/subagents'
import type { SessionRecord } from '../../runtime/opencode/records'
import { hasGoalAhead } from '../../sessions/metadata/session-goal'
import type { IconName } from '../../ui/icons/icon'

/** In the order in which they are counted for the user. */
export const memberStatuses = ['permission', 'question', 'failed', 'working', 'noReply', 'stopped', 'notStarted', 'finished'] as const
export type RunMemberStatus = (typeof memberStatuses)[number]

export function isWaitingForUser(status: RunMemberStatus): status is 'permission' | 'question' {
  return status === 'permission' || status === 'question'
}

/** Work that goes on by itself has a wheel that turns. */
export const statusLooks: Record<RunMemberStatus, { icon: IconName | null; className: string }> = {
  permission: { icon: 'shield', className: 'text-error' },
  question: { icon: 'question', className: 'text-info' },
  working: { icon: null, className: 'text-warning' },
  failed: { icon: 'error-warning', className: 'text-error' },
  stopped: { icon: 'stop-circle', className: 'text-muted-foreground' },
  notStarted: { icon: 'time', className: 'text-muted-foreground' },
  noReply: { icon: 'alert', className: 'text-warning' },
  finished: { icon: 'checkbox-circle', className: 'text-success' },
}

const statusOfRun: Record<Exclude<RunState, 'done' | 'unknown'>, RunMemberStatus> = {
  needsPermission: 'permission',
  askedQuestion: 'question',
  working: 'working',
  failed: 'failed',
  stopped: 'stopped',
}

/** `family`: the session, then all that work for it. `hasReply`: false once it is known that there is none. */
export function findMemberStatus(family: readonly SessionRecord[], activity: Activity, hasReply = true): RunMemberStatus {
  const state = findRunState(family, activity)
  if ((state === 'done' || state === 'failed') && hasGoalAhead(family[0])) return 'working'
  if (state !== 'done' && state !== 'unknown') return statusOfRun[state]
  if (family.some(({ id }) => activity.activeSessionIds.has(id))) return 'working'
  if (state === 'unknown' && !family[0]?.time.idle) return 'notStarted'
  return hasReply ? 'finished' : 'noReply'
}
