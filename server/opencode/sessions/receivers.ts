import type { AgentInfo, ModelInfo, SessionInfo } from '@opencode/client'
import { serverTexts } from '../../../src/contract/server-texts'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../ask-opencode'
import type { OpenCodeLink } from '../link/open-code-link'

// Whom a message goes to must still be there: OpenCode takes another one in its place, which nobody chose.

/** The other agent is perhaps allowed more. */
export class MissingAgentError extends HttpFailure {
  constructor(agent: string) {
    super(409, `The agent “${agent}” is no longer there.`, { code: 'agent-gone', agent })
  }
}

export class MissingProviderError extends HttpFailure {
  constructor() {
    super(409, serverTexts['server.goal.needsKey'], { code: 'provider-needs-key' })
  }
}

export async function hasAgent(openCode: OpenCodeLink, directory: string, agent: string): Promise<boolean> {
  const agents = await readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', directory)
  return agents.some(({ id }) => id === agent)
}

export async function assertAgentExists(openCode: OpenCodeLink, directory: string, agent: string | undefined): Promise<void> {
  if (agent && !(await hasAgent(openCode, directory, agent))) throw new MissingAgentError(agent)
}

/** A key that was typed for an isolated space goes with its stop, too. */
export async function assertProviderAnswers(openCode: OpenCodeLink, directory: string, providerID: string): Promise<void> {
  const models = await readOpenCodeData<ModelInfo[]>(openCode, '/api/model', directory)
  if (!models.some((model) => model.providerID === providerID)) throw new MissingProviderError()
}

/** For whatever a session is to go on with. */
export async function assertReceiver(openCode: OpenCodeLink, { agent, model, location }: SessionInfo): Promise<void> {
  await Promise.all([
    assertAgentExists(openCode, location.directory, agent),
    model && assertProviderAnswers(openCode, location.directory, model.providerID),
  ])
}
