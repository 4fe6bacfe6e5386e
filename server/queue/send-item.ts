import type { AgentInfo, CommandInfo, SessionInboxInfo } from '@opencode-ai/client'
import { isAutoModel } from '../../src/contract/auto-model'
import { splitSlashInput } from '../../src/lib/slash-input'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink, Services } from '../services'
import { syncSessionKnowledge } from '../sessions/session-knowledge'
import type { StoredItem } from './queue-book'

const answerTime = 10_000
/** Attachments may be large. */
const promptTime = 60_000

/** In place of an agent that was renamed or deleted OpenCode may take another, which is perhaps allowed more. */
export class MissingAgentError extends Error {}

/** Sends a queued message the way a window would. OpenCode takes a message id only once, so this may be repeated. */
export async function sendItem(
  services: Services,
  sessionId: string,
  directory: string,
  item: StoredItem,
  messageIds: string[],
): Promise<void> {
  const { sendConfig: { providerID, modelID, agent, variant }, text, attachments, agentMention, context = [] } = item
  const post = (call: string, body: object) => {
    const question = { method: 'POST', directory, body, signal: AbortSignal.timeout(promptTime) }
    return askOpenCode(services.openCode, `${sessionPath(sessionId)}/${call}`, question)
  }
  await assertAgentExists(services.openCode, directory, agent)
  const command = await readCommand(services.openCode, directory, text)
  await syncSessionKnowledge(services, sessionId).catch(() => {})
  const isRouted = isAutoModel(providerID, modelID)
  await services.routing.setRouted(sessionId, isRouted)
  if (!isRouted) await post('model', { model: { providerID, id: modelID, variant: variant || undefined } })
  if (agent) await post('agent', { agent })
  if (isRouted) await services.routing.routePrompt(sessionId, text)
  for (const [index, entry] of context.entries()) {
    const metadata = entry.kind === 'context' ? entry.metadata : undefined
    if (entry.text.trim()) await post('synthetic', { id: messageIds[index], text: entry.text, metadata, resume: false })
  }
  const message = {
    id: messageIds.at(-1),
    ...(attachments.length > 0 && { files: attachments.map(({ url, filename }) => ({ uri: url, name: filename })) }),
  }
  if (command) await post('command', { ...message, command: command.name, arguments: command.argument })
  else await post('prompt', { ...message, text, ...(agentMention && { agents: [{ name: agentMention }] }) })
}

async function assertAgentExists(openCode: OpenCodeLink, directory: string, agent: string | undefined): Promise<void> {
  if (!agent) return
  const agents = await readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', directory)
  if (!agents.some(({ id }) => id === agent)) throw new MissingAgentError(`The agent “${agent}” is no longer there.`)
}

/** OpenCode's own list decides, as it does for what a window sends. */
async function readCommand(openCode: OpenCodeLink, directory: string, text: string) {
  const slash = splitSlashInput(text)
  if (!slash) return null
  const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory)
  return commands.some(({ name }) => name === slash.name) ? slash : null
}

/** Whether OpenCode has this prompt. Rejects when it can't tell. */
export async function hasArrived(openCode: OpenCodeLink, sessionId: string, messageId: string): Promise<boolean> {
  // In this order, since a message moves from the inbox into the transcript.
  const inbox = await readOpenCodeData<SessionInboxInfo[]>(openCode, `${sessionPath(sessionId)}/inbox`, null)
  if (inbox.some(({ id }) => id === messageId)) return true
  return (await readIfKnown(openCode, `${sessionPath(sessionId)}/message/${encodeURIComponent(messageId)}`)) !== null
}

/** Null when OpenCode says that there is no such thing. */
export async function readIfKnown<Data>(openCode: OpenCodeLink, path: string): Promise<Data | null> {
  const response = await openCode.request(path, { signal: AbortSignal.timeout(answerTime) })
  if (response.status === 404) return null
  if (!response.ok) throw new Error(`OpenCode answered ${response.status} to ${path}`)
  return ((await response.json()) as { data: Data }).data
}
