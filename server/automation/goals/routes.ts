/*
 * Serves the texts of session goals over HTTP. A PUT stores an objective only where it is longer
 * than the inline limit and answers whether it did so; a GET hands the stored text back.
 */
import { longestInlineObjective, newObjectiveSchema } from '../../../src/contract/session-goals'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'
import { GoalChecker } from './goal-checker'

/** What sessions work towards by themselves. */
export const sessionGoalsRoom: Room<'routing' | 'knowledge'> = ({ http }, services) => {
  // Nobody here holds the instance, so its constructor has to set up whatever it does.
  new GoalChecker(services)
  const path = '/api/morvalen/sessions/:id/goal-objective'

  http.get(path, ({ req }) => {
    const objective = services.sessions.goalObjective(req.param('id'))
    // Null means that nothing is kept, which becomes a 404.
    if (objective === null) throw new HttpFailure(404, 'The server keeps no text for this goal.')
    return answerJson({ objective })
  })
  http.put(path, async ({ req }) => {
    const { objective, goalId } = await readBody(req.raw, newObjectiveSchema)
    // An objective of exactly the limit still counts as inline.
    const kept = objective.length > longestInlineObjective
    if (kept) await services.sessions.keepGoalObjective(req.param('id'), objective, goalId)
    return answerJson({ kept })
  })
}
