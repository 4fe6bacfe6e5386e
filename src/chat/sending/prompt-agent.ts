import { useConfigStore } from '../../config/config-store'
import { useSelectionStore } from '../../config/choices/selection-store'
import type { SendChoice } from '../../config/choices/send-choice'
import { mayChangeFiles } from '../../kit/pickers/agents/agent-permissions'
import { pickWindowAgent } from '../../kit/pickers/agents/pick-agent'
import { readChatChoice } from '../../kit/pickers/use-session-selection'
import type { MessageRecord } from '../../runtime/opencode/records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readSessionMessages } from '../../sync/sync-reads'

// A prompt that comes back to its composer is for the agent that it was written for: one for an agent that only plans must not be
// carried out.

const findAgent = (name: string | undefined) => useConfigStore.getState().agents.find((agent) => agent.name === name)

function pickAgent(sessionId: string, name: string): void {
  if (sessionId === useSessionUiStore.getState().currentSessionId) pickWindowAgent(sessionId, name)
  else useSelectionStore.getState().pickSessionAgent(sessionId, name)
}

/** Who has answered this prompt; without one, who has answered last. */
function readAnsweringAgent(sessionId: string, promptId?: string): string | undefined {
  const messages = readSessionMessages(sessionId)
  const start = messages.findIndex(({ id }) => id === promptId)
  const isAnswer = (message: MessageRecord) => message.role === 'assistant'
  return start < 0 ? messages.findLast(isAnswer)?.agent : messages.slice(start).find(isAnswer)?.agent
}

/** The composer gets a prompt that is taken back, or loses it again. An agent that the user has picked since the last answer stays. */
export function followPrompt(sessionId: string | null, { from, to }: { from?: string; to?: string }): void {
  if (sessionId === null) return
  const [former, agent] = [readAnsweringAgent(sessionId, from), readAnsweringAgent(sessionId, to)]
  if (agent && agent !== former && findAgent(agent) && readChatChoice(sessionId)?.agent === former) pickAgent(sessionId, agent)
}

/** With what this prompt goes on in a copy of the session. */
export function readChoiceFor(sessionId: string, promptId: string): SendChoice | null {
  const choice = readChatChoice(sessionId)
  const agent = readAnsweringAgent(sessionId, promptId)
  return choice && agent && findAgent(agent) && choice.agent === readAnsweringAgent(sessionId) ? { ...choice, agent } : choice
}

/** A queued message is edited. An agent that only plans stays: nobody picks it to have something carried out. */
export function returnToAgent(sessionId: string, name: string): void {
  const current = findAgent(readChatChoice(sessionId)?.agent)
  if (name !== current?.name && findAgent(name) && (!current || mayChangeFiles(current))) pickAgent(sessionId, name)
}
