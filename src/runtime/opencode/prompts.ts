import type { ModelRef, SkillInfo } from '@opencode/client'
import { definedOnly } from '../../lib/defined-only'
import { createMessageId } from '../../lib/message-id'
import { sendWithSkills } from '../../lib/prompt/send-with-skills'
import { assertRuntimeUnchanged, type ClientCore } from './client-core'
import { toSyntheticMetadata } from './conversion/synthetic-metadata'
import { NotSentError, OpenCodeApiError, runOpenCodeOperation } from './errors'
import { markLongAddresses } from './long-addresses'
import type { ModelReference } from './model-reference'
import { type FileToSend, type PromptFile, toPromptFile } from './prompt-files'

type Directory = string | null | undefined
type Delivery = 'steer' | 'queue'

/** Something the user attached for the agent to read; it becomes a message of its own before the prompt. */
export type ContextItem = { text: string; id?: string; description?: string; metadata?: Record<string, unknown> }

type SendTarget = {
  /** The server the send was started for; checked before every step. */
  runtimeKey?: string
  /** The session. */
  id: string
  directory?: Directory
  /** Switched to before anything is sent. */
  model?: ModelReference | ModelRef
  agent?: string
  files?: FileToSend[]
  context?: ContextItem[]
  /** "steer" delivers into the running turn. */
  delivery?: Delivery
  /** Of a user who stops the message: what has not left by then stays here. */
  signal?: AbortSignal
}

export type PromptRequest = SendTarget & {
  text: string
  agentMentions?: { name: string; source?: { start: number; end: number; value: string } }[]
  /** The names of skills that the user wants used. */
  skills?: readonly string[]
  messageId?: string
  metadata?: Record<string, unknown>
}

export type CommandRequest = SendTarget & {
  /** Without the slash. */
  command: string
  arguments?: string
}

type SentPrompt = {
  id: string
  text: string
  files?: PromptFile[]
  agents?: { name: string; mention?: { start: number; end: number; text: string } }[]
  metadata?: ReturnType<typeof toSyntheticMetadata>
}

type OtherOperations = {
  switchSessionModel(sessionID: string, model: ModelReference | ModelRef, directory?: Directory): Promise<void>
  switchSessionAgent(sessionID: string, agent: string, directory?: Directory): Promise<void>
  listSkills(directory?: Directory): Promise<SkillInfo[]>
}

/** The last step of every send. OpenCode gets model, agent, context and prompt in this order, each after the other. */
export function createPromptOperations({ clientFor }: ClientCore, operations: OtherOperations) {
  async function applySendSelection(target: SendTarget): Promise<void> {
    const { id, model, agent, directory } = target
    if (model) {
      assertWanted(target)
      await operations.switchSessionModel(id, model, directory)
    }
    if (agent) {
      assertWanted(target)
      await operations.switchSessionAgent(id, agent, directory)
    }
  }

  /** Adds a message for the agent to read without waking it. Blank ones are left out. */
  async function postContext(target: SendTarget, item: ContextItem): Promise<void> {
    if (!item.text.trim()) return
    assertWanted(target)
    const { id, text, description, metadata } = item
    const message = { id, text, description, metadata: metadata && toSyntheticMetadata(metadata), delivery: target.delivery }
    await runOpenCodeOperation('session.synthetic', () => {
      return clientFor(target.directory).session.synthetic({ sessionID: target.id, ...message, resume: false })
    })
  }

  async function postPrompt(target: PromptRequest, prompt: SentPrompt, skills: { id: string }[] | undefined): Promise<void> {
    await markLongAddresses(prompt.files, async (files) => {
      assertWanted(target)
      const input = { sessionID: target.id, ...prompt, ...(files && { files }), skills, delivery: target.delivery }
      await runOpenCodeOperation('session.prompt', () => clientFor(target.directory).session.prompt(input, { signal: target.signal }))
    })
  }

  return {
    /**
     * Sends a prompt and answers the id of its message. What was posted before a failure stays posted. A prompt that
     * is refused for its skills goes out once more, with an instruction in their place.
     */
    async sendMessage(request: PromptRequest): Promise<string> {
      const { runtimeKey, directory, text, skills = [], files = [], context = [], agentMentions = [] } = request
      assertRuntimeUnchanged(runtimeKey)
      const promptFiles = await Promise.all(files.map(toPromptFile))
      if (!text.trim() && promptFiles.length === 0 && context.length === 0) {
        throw new Error('Message must have at least one part (text or file)')
      }
      const prompt: SentPrompt = definedOnly({
        id: request.messageId ?? createMessageId('msg'),
        text,
        files: unlessEmpty(promptFiles),
        agents: unlessEmpty(
          agentMentions
            .filter(({ name }) => name)
            .map(({ name, source }) => {
              return definedOnly({ name, mention: source && { start: source.start, end: source.end, text: source.value } })
            }),
        ),
        metadata: request.metadata && toSyntheticMetadata(request.metadata),
      })
      await applySendSelection(request)
      for (const item of context) await postContext(request, { ...item, id: item.id ?? createMessageId('msg') })
      await sendWithSkills(skills, {
        listSkills: () => operations.listSkills(directory),
        instruct: (instruction) => postContext(request, { text: instruction }),
        sendPrompt: (attached) => postPrompt(request, prompt, attached),
        isSkillRefusal,
      })
      return prompt.id
    },

    async sendCommand(request: CommandRequest): Promise<void> {
      const { runtimeKey, id: sessionID, directory, command, delivery, files = [], context = [] } = request
      assertRuntimeUnchanged(runtimeKey)
      const promptFiles = unlessEmpty(await Promise.all(files.map(toPromptFile)))
      await applySendSelection(request)
      for (const item of context) await postContext(request, item)
      await markLongAddresses(promptFiles, async (marked) => {
        assertRuntimeUnchanged(runtimeKey)
        const input = { sessionID, name: command, text: request.arguments ?? '', files: marked, delivery }
        await runOpenCodeOperation('session.command', () => clientFor(directory).session.command(input))
      })
    },
  }
}

/** Asked before each step. */
function assertWanted({ runtimeKey, signal }: SendTarget): void {
  assertRuntimeUnchanged(runtimeKey)
  // Of a request that is broken off nobody knows whether it has arrived. This one was never made.
  if (signal?.aborted) throw new NotSentError('The user has stopped the message before it left')
}

function isSkillRefusal(failure: unknown): boolean {
  if (!(failure instanceof OpenCodeApiError)) return false
  return failure.tag === 'SkillNotFoundError' || (failure.tag === 'InvalidRequestError' && /\bskill/i.test(failure.detail))
}

function unlessEmpty<Item>(list: Item[]): Item[] | undefined {
  return list.length > 0 ? list : undefined
}
