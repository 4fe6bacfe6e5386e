import { selectKnownAgents } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { useSelectionStore } from '../../config/choices/selection-store'
import type { SendChoice } from '../../config/choices/send-choice'
import { useRoutingStore } from '../../config/models/routing-store'
import { isAutoModel } from '../../contract/auto-model'
import { mayChangeFiles } from '../../kit/pickers/agents/agent-permissions'
import { pickWindowAgent } from '../../kit/pickers/agents/pick-agent'
import { readChatChoice } from '../../kit/pickers/use-session-selection'
import type { AgentRecord, MessageRecord } from '../../runtime/opencode/records'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readSessionMessages } from '../../sync/sync-reads'

// A prompt that comes back to its composer is for the agent that it was written for: one for an agent that only plans must not be
// carried out.

function findAgent(sessionId: string, name: string | undefined): AgentRecord | undefined {
  const agents = selectKnownAgents(useConfigStore.getState(), getDirectoryForSession(sessionId))
  return agents.find((agent) => agent.name === name)
}

function pickAgent(sessionId: string, name: string): void {
  if (sessionId === useSessionUiStore.getState().currentSessionId) pickWindowAgent(sessionId, name)
  else useSelectionStore.getState().pickSessionAgent(sessionId, name)
}

/** Who has answered this prompt; without one, who has answered last. */
function readAnsweringAgent(sessionId: string, promptId?: string): string | undefined {
  const messages = readSessionMessages(sessionId)
  const place = messages.findIndex(({ id }) => id === promptId)
  // New instructions for the agent may stand between the two.
  const isTurn = ({ role }: MessageRecord) => role === 'user' || role === 'assistant'
  const answer = place < 0 ? messages.findLast(({ role }) => role === 'assistant') : messages.slice(place + 1).find(isTurn)
  return answer?.role === 'assistant' ? answer.agent : undefined
}

/** Whom the prompt means that the composer gets (`to`) or loses again (`from`), if it is another one than now and may take over. */
function findAgentFor(sessionId: string, { from, to }: { from?: string; to?: string }): string | undefined {
  const choice = readChatChoice(sessionId)
  const agent = readAnsweringAgent(sessionId, to)
  // One that the user has picked since the last answer stays.
  if (!choice || agent === choice.agent || !findAgent(sessionId, agent) || choice.agent !== readAnsweringAgent(sessionId, from))
    return undefined
  // The automatic model lends this one for single prompts, and will do so again.
  const isLent =
    isAutoModel(choice.providerID, choice.modelID) &&
    useRoutingStore.getState().config?.categories.some((category) => category.agent === agent)
  return isLent ? undefined : agent
}

/** The composer gets a prompt that is taken back, or loses it again. Answers whether that has brought another agent. */
export function followPrompt(sessionId: string, prompts: { from?: string; to?: string }): boolean {
  const agent = findAgentFor(sessionId, prompts)
  if (agent) pickAgent(sessionId, agent)
  return agent !== undefined
}

/** With what this prompt goes on in a copy of the session. */
export function readChoiceFor(sessionId: string, promptId: string): SendChoice | null {
  const choice = readChatChoice(sessionId)
  return choice && { ...choice, agent: findAgentFor(sessionId, { to: promptId }) ?? choice.agent }
}

/** A queued message is edited. An agent that only plans stays: nobody picks it to have something carried out. */
export function returnToAgent(sessionId: string, name: string): void {
  const current = findAgent(sessionId, readChatChoice(sessionId)?.agent)
  if (name !== current?.name && findAgent(sessionId, name) && (!current || mayChangeFiles(current))) pickAgent(sessionId, name)
}
