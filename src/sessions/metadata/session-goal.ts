import { longestObjective } from '../../contract/sessions'
import type { GoalMetadata } from '../../contract/sessions'
import { isRecord } from '../../lib/is-record'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useUIStore } from '../../shell/ui-store'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'

const goalStatuses: readonly string[] = ['active', 'paused', 'blocked', 'budgetLimited', 'complete'] satisfies GoalMetadata['status'][]

export type SessionGoal = Pick<
  GoalMetadata,
  | 'id'
  | 'objective'
  | 'objectiveFile'
  | 'status'
  | 'statusReason'
  | 'tokenBudget'
  | 'tokensUsed'
  | 'turnsUsed'
  | 'lastAccountedMessageID'
  | 'createdAt'
  | 'updatedAt'
> & {
  evaluationProviderID: string
  evaluationModelID: string
  /** The objective is a plan of the project. */ isPlan: boolean
  /** A longer prompt is the goal: the objective is only its beginning. */ isCut: boolean
}

/** The goal that the session works towards; null when there is none that can be read. */
export function readSessionGoal(session: Pick<SessionRecord, 'metadata'> | null | undefined): SessionGoal | null {
  const goal: unknown = readMorvalenMetadata(session).goal
  if (!isRecord(goal)) return null
  const id = readText(goal.id)
  const objective = readText(goal.objective).trim().slice(0, longestObjective)
  const objectiveFile = goal.objectiveFile === true
  const status = readText(goal.status)
  if (!id || !(objective || objectiveFile) || !goalStatuses.includes(status)) return null
  return {
    id,
    objective,
    objectiveFile,
    status: status as SessionGoal['status'],
    tokenBudget: readCount(goal.tokenBudget) || null,
    tokensUsed: readCount(goal.tokensUsed),
    turnsUsed: readCount(goal.turnsUsed),
    statusReason: readText(goal.statusReason),
    evaluationProviderID: readText(goal.evaluationProviderID),
    evaluationModelID: readText(goal.evaluationModelID),
    isPlan: isRecord(goal.plan),
    isCut: readText(goal.promptId) !== '',
    lastAccountedMessageID: readText(goal.lastAccountedMessageID),
    createdAt: readTime(goal.createdAt),
    updatedAt: readTime(goal.updatedAt),
  }
}

/** Then it has not finished when it rests: between two turns the server looks whether the goal is reached. */
export function hasGoalAhead(session: Pick<SessionRecord, 'metadata'> | null | undefined): boolean {
  return useUIStore.getState().sessionGoalEnabled && readSessionGoal(session)?.status === 'active'
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function readCount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0
}

function readTime(value: unknown): number {
  return typeof value === 'number' ? value : 0
}
