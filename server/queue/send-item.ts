import { existsSync } from 'node:fs'
import type { CommandInfo, SessionInboxInfo, SessionInfo, SessionMessageInfo, SkillInfo } from '@opencode/client'
import { isAutoModel } from '../../src/contract/auto-model'
import { contextMetadata } from '../../src/contract/message-queue'
import { isRecord } from '../../src/lib/is-record'
import { createMessageId } from '../../src/lib/message-id'
import { skillInstructionText } from '../../src/lib/prompt/agent-notes'
import { sendWithSkills } from '../../src/lib/prompt/send-with-skills'
import { splitSlashInput } from '../../src/lib/slash-input'
import { HttpFailure } from '../http/failure'
import { askOpenCode, OpenCodeRefusal, readIfKnown, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import { assertAgentExists, assertProviderAnswers } from '../opencode/sessions/receivers'
import type { Services } from '../services'
import { syncSessionKnowledge } from '../sessions/session-knowledge'
import type { StoredItem } from './queue-book'

/** Attachments may be large. */
const promptTime = 60_000
/** One instruction tells of skills that OpenCode doesn't know, the other of those that it refuses. */
const mostInstructions = 2

/** OpenCode has begun with the command, and it failed. Nobody knows how far it came, so it doesn't run again by itself. */
export class FailedCommandError extends Error {}

/** An id for each context entry, some for what the agent is told of skills, and last the prompt's own. */
export function createMessageIds({ context = [] }: Pick<StoredItem, 'context'>): string[] {
  return Array.from({ length: context.length + mostInstructions + 1 }, () => createMessageId())
}

/**
 * Sends a queued message as a window does, and answers the id of its prompt. OpenCode takes a message id only once, so this may be
 * repeated; not so for a command, before which `noteCommand` is called with the newest prompt. Null: the answer to a command got lost,
 * and nobody knows yet whether OpenCode has it.
 */
export async function sendItem(
  services: Services,
  sessionId: string,
  directory: string,
  item: StoredItem,
  messageIds: readonly string[],
  noteCommand: (promptBefore: string) => Promise<unknown>,
): Promise<string | null> {
  const {
    sendConfig: { providerID, modelID, agent, variant },
    text,
    attachments,
    agentMention,
    context = [],
    skills = [],
  } = item
  const { openCode } = services
  const post = (call: string, body: object) => {
    const question = { method: 'POST', directory, body, signal: AbortSignal.timeout(promptTime) }
    return askOpenCode(openCode, `${sessionPath(sessionId)}/${call}`, question)
  }
  if (!agent) await services.routing.returnAgent(sessionId)
  const present = agent ?? (await readIfKnown<SessionInfo>(openCode, sessionPath(sessionId)))?.agent
  await assertAgentExists(openCode, directory, present)
  const isRouted = isAutoModel(providerID, modelID)
  if (!isRouted) await assertProviderAnswers(openCode, directory, providerID)
  const slash = await (item.scheduledTask ? requireCommand : readSlash)(openCode, directory, text)
  await syncSessionKnowledge(services, sessionId).catch(() => {})
  await services.routing.setRouted(sessionId, isRouted)
  if (!isRouted) await post('model', { model: { providerID, id: modelID, variant: variant || undefined } })
  if (agent) {
    await post('agent', { agent })
    await services.routing.noteAgent(sessionId)
  }
  if (isRouted) await services.routing.routePrompt(sessionId, text)
  for (const [index, entry] of context.entries()) {
    const message = { id: messageIds[index], text: entry.text, metadata: contextMetadata(entry), resume: false }
    if (entry.text.trim()) await post('synthetic', message)
  }
  const promptId = messageIds.at(-1)!
  // For one file that has gone, OpenCode would refuse the whole message. Its name stays in the text. The files of a space lie elsewhere.
  const isThere = (url: string) => !url.startsWith('file:') || openCode.spaceOf(sessionId) !== null || existsSync(new URL(url))
  const sendable = attachments.filter(({ url }) => isThere(url))
  const files = sendable.length > 0 ? sendable.map(({ url, filename }) => ({ uri: url, name: filename })) : undefined
  const instructionIds = messageIds.slice(context.length, -1)
  const instruct = (instruction: string) => post('synthetic', { id: instructionIds.shift(), text: instruction, resume: false })
  if (slash?.kind === 'command') {
    if (skills.length > 0) await instruct(skillInstructionText(skills))
    const before = await findNewestPrompt(openCode, sessionId)
    await noteCommand(before)
    const failure = await post('command', { name: slash.name, text: slash.argument, files }).then(
      () => null,
      (error: unknown) => error,
    )
    const hasFailed = failure instanceof OpenCodeRefusal && failure.answered === 500
    if (failure && !hasFailed && !isAnswerLost(failure)) throw failure
    // OpenCode gives its prompt an id of its own.
    const newest = await findNewestPrompt(openCode, sessionId).catch(() => before)
    if (newest !== before) return newest
    if (hasFailed) throw new FailedCommandError(failure.message)
    return failure ? null : promptId
  }
  const agents = agentMention ? [{ name: agentMention }] : undefined
  await sendWithSkills(slash ? [...new Set([slash.name, ...skills])] : skills, {
    listSkills: () => listSkills(openCode, directory),
    instruct,
    sendPrompt: (attached) => post('prompt', { id: promptId, text, files, agents, skills: attached }),
    isSkillRefusal: (error) => error instanceof HttpFailure && /\bskill/i.test(error.message),
  })
  return promptId
}

/** There was no connection yet. */
const unsent = /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ERR_SOCKET_CONNECTION_TIMEOUT)$/

/** OpenCode may have the request: neither did it refuse, nor was it away. */
function isAnswerLost(error: unknown): boolean {
  // A proxy on the way gave up waiting.
  if (error instanceof OpenCodeRefusal) return error.answered === 408 || error.answered === 504
  if (!(error instanceof HttpFailure)) return true
  const cause = error.cause as NodeJS.ErrnoException | undefined
  return cause !== undefined && !unsent.test(cause.code ?? '')
}

/** Empty: there is none yet. */
async function findNewestPrompt(openCode: OpenCodeLink, sessionId: string): Promise<string> {
  return (await listPrompts(openCode, sessionId))[0]?.id ?? ''
}

type Prompt = { id: string; metadata?: Record<string, unknown> }

/** The newest first. */
async function listPrompts(openCode: OpenCodeLink, sessionId: string): Promise<Prompt[]> {
  // In this order, since a message moves from the inbox into the transcript.
  const inbox = await readOpenCodeData<SessionInboxInfo[]>(openCode, `${sessionPath(sessionId)}/inbox`, null)
  const messages = await readOpenCodeData<SessionMessageInfo[]>(
    openCode,
    `${sessionPath(sessionId)}/message?limit=20&order=desc&type=user`,
    null,
  )
  const waiting = inbox.flatMap((item) => (item.type === 'user' ? { id: item.id, metadata: item.payload.metadata } : []))
  return [...waiting.toReversed(), ...messages.filter(({ type }) => type === 'user')]
}

/** The prompt of a command that was sent and not confirmed. Undefined while OpenCode doesn't have it, or nobody can tell. */
export async function findLostCommand(
  openCode: OpenCodeLink,
  sessionId: string,
  { text, promptBefore, isLate }: StoredItem,
): Promise<string | undefined> {
  if (promptBefore === undefined) return undefined
  const prompts = await listPrompts(openCode, sessionId)
  const place = prompts.findIndex(({ id }) => id === promptBefore)
  const newer = place < 0 ? prompts : prompts.slice(0, place)
  const slash = splitSlashInput(text)
  const named = newer.find(({ metadata }) => {
    const command = metadata?.command
    return isRecord(command) && command.name === slash?.name && command.arguments === slash?.argument
  })
  // Not every OpenCode notes from which command a prompt came.
  return (named ?? (isLate ? undefined : newer.at(-1)))?.id
}

/** OpenCode's own lists decide what "/name" stands for. Null: it is a part of the text. */
async function readSlash(openCode: OpenCodeLink, directory: string, text: string) {
  const slash = splitSlashInput(text)
  if (!slash) return null
  const isNamed = ({ name }: { name: string }) => name === slash.name
  const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory)
  if (commands.some(isNamed)) return { ...slash, kind: 'command' as const }
  return (await listSkills(openCode, directory)).some(isNamed) ? { ...slash, kind: 'skill' as const } : null
}

/**
 * The same for what is sent while nobody looks: the agent would answer the mere words of a command that was renamed or removed, as if
 * all were well.
 */
export async function requireCommand(openCode: OpenCodeLink, directory: string, text: string) {
  const slash = await readSlash(openCode, directory, text)
  const name = splitSlashInput(text)?.name
  if (slash || !name || isLikePath(name)) return slash
  throw new HttpFailure(409, `The command “${name}” is no longer there.`, { code: 'command-gone', command: name })
}

/** Also as in "/tmp: tidy it up". */
function isLikePath(name: string): boolean {
  return name.includes('/') || existsSync(`/${name.replace(/[^\p{L}\p{N}]+$/u, '')}`)
}

function listSkills(openCode: OpenCodeLink, directory: string): Promise<SkillInfo[]> {
  return readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', directory)
}

/** Whether OpenCode has this prompt. Rejects when it can't tell. */
export async function hasArrived(openCode: OpenCodeLink, sessionId: string, messageId: string): Promise<boolean> {
  // In this order, since a message moves from the inbox into the transcript.
  const inbox = await readOpenCodeData<SessionInboxInfo[]>(openCode, `${sessionPath(sessionId)}/inbox`, null)
  if (inbox.some(({ id }) => id === messageId)) return true
  return (await readIfKnown(openCode, `${sessionPath(sessionId)}/message/${encodeURIComponent(messageId)}`)) !== null
}
