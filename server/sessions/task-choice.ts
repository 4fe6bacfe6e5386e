import type { SessionInfo } from '@opencode/client'
import { ownChoiceOf, type SessionChoice } from '../../src/contract/session-choice'
import type { SendConfig } from '../../src/contract/message-queue'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { Services } from '../services'

// A scheduled task may write into a chat with a model and an agent of its own. The user's next message there is none of its business.

const readOwn = (sessions: Services['sessions'], sessionId: string) =>
  (sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }).morvalen ?? {}

/** Left out: the session's record says it. */
export function readOwnChoice(sessions: Services['sessions'], session: SessionInfo): SessionChoice | undefined {
  const metadata = readOwn(sessions, session.id)
  return metadata.taskChoice && ownChoiceOf(session, metadata)
}

/** Before the session is switched: windows follow that at once. */
export async function noteTaskChoice(services: Services, sessionId: string, config: SendConfig): Promise<void> {
  const { openCode, sessions, routing } = services
  // The automatic model may have lent it another one.
  await routing.returnAgent(sessionId).catch(() => {})
  const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
  const { agent, model } = readOwnChoice(sessions, session) ?? session
  const { providerID, modelID: id, variant } = config
  const isOwn = model?.providerID === providerID && model.id === id && model.variant === variant && (config.agent ?? agent) === agent
  // A session of the task's own has nothing else to go on with.
  if (!model || isOwn) return
  const own = { agent, model: { ...model, variant: model.variant } }
  const taskChoice = { agent: config.agent ?? session.agent, model: { providerID, id, variant }, own }
  await sessions.patchMetadata(sessionId, { morvalen: { taskChoice } })
}

/** After somebody else has switched the session. A full disk holds up no message. */
export async function forgetTaskChoice(sessions: Services['sessions'], sessionId: string): Promise<void> {
  if (!readOwn(sessions, sessionId).taskChoice) return
  await sessions.patchMetadata(sessionId, { morvalen: { taskChoice: null } }).catch(() => {})
}
