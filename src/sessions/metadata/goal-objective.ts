import { goalObjectiveSchema, keptObjectiveSchema, longestInlineObjective } from '../../contract/session-goals'
import { callServer } from '../../runtime/call-server'

// The server keeps a long objective beside its session.

const pathOf = (sessionId: string) => `/api/morvalen/sessions/${encodeURIComponent(sessionId)}/goal-objective`

/** Answers what belongs into the goal's metadata: nothing of a text that the server keeps now. `goalId`: of the one that it is written for. */
export async function keepObjective(sessionId: string, directory: string | null, objective: string, goalId?: string): Promise<string> {
  if (objective.length <= longestInlineObjective) return objective
  const { kept } = await callServer(pathOf(sessionId), keptObjectiveSchema, { method: 'PUT', directory, body: { objective, goalId } })
  return kept ? '' : objective
}

export async function readKeptObjective(sessionId: string, directory: string | null): Promise<string> {
  return (await callServer(pathOf(sessionId), goalObjectiveSchema, { directory })).objective
}
