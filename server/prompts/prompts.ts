import { randomUUID } from 'node:crypto'
import type { ModelInfo, SessionInfo } from '@opencode/client'
import { autoModel, isAutoModel } from '../../src/contract/auto-model'
import { longestQueue, type QueueItem, type SendConfig } from '../../src/contract/message-queue'
import type { PermissionMode } from '../../src/contract/permissions'
import { createSessionId } from '../../src/lib/message-id'
import { HttpFailure } from '../http/failure'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import { assertAgentExists } from '../opencode/sessions/receivers'
import { scopeOf } from '../permissions/mode-book'
import type { QueueBook } from '../queue/queue-book'
import type { Services } from '../services'
import { readTyped } from './read-typed'

type Needed = Pick<Services, 'openCode' | 'sessions' | 'routing' | 'permissionModes' | 'notices' | 'log'> & { queues: QueueBook }

export type TypedPrompt = {
  /** As somebody would type it: with snippets, "/" commands, skills and "@" mentions. */
  text: string
  /** An agent has written it. Nothing in it stands for anything: a command, another agent or a file would bring it more than it may have. */
  isOfAgent?: boolean
  /** Mentioned paths that the user picked: they count also outside of the session's folder. */
  pickedPaths?: string[]
  /** Left out: as the session has it. */
  model?: Pick<SendConfig, 'providerID' | 'modelID' | 'variant'>
  agent?: string
  /** What the agent reads beside it. */
  notes?: string[]
  scheduledTask?: QueueItem['scheduledTask']
  /** A prompt that comes again with the same one, after a crash for instance, does nothing. */
  requestId?: string
}

export type NewSession = {
  /** Known beforehand, for whoever wants to listen to it. Asked for twice, it is made once. */
  id?: string
  directory: string
  title?: string
  metadata?: Record<string, unknown>
  permissionMode?: PermissionMode
  /** Rules of its own, beside those of its agent. */
  permissions?: SessionInfo['permissions']
  /** The first prompt of the session. */
  prompt: TypedPrompt
}

/** A prompt goes through the session's queue, behind all that waits there; `queues` tells what becomes of the item. */
export type Prompts = {
  start(session: NewSession): Promise<{ sessionId: string; itemId: string }>
  /** Refused when the queue is full or the session is in the archive. */
  send(sessionId: string, prompt: TypedPrompt): Promise<{ sessionId: string; itemId: string }>
}

/**
 * What the server itself has to say to the agent goes the way of all messages that wait: never ahead of the user's own, never into a
 * session that shows an earlier state, and once, whatever breaks down in between.
 */
export function createPrompts(services: Needed): Prompts {
  const { openCode, sessions, queues, permissionModes, notices } = services

  async function enqueue(session: SessionInfo, prompt: TypedPrompt): Promise<string> {
    const { directory } = session.location
    const requestId = prompt.requestId ?? randomUUID()
    const sendConfig = await chooseConfig(services, session, prompt)
    const item = { ...(await readTyped(services, directory, prompt)), sendConfig, id: `queued-${randomUUID()}`, createdAt: Date.now() }
    await queues.change(
      session.id,
      (queue) => {
        if (queue.items.length >= longestQueue)
          throw new HttpFailure(409, `${longestQueue} messages wait for this session already.`, {
            code: 'queue-full',
            count: longestQueue,
          })
        return { ...queue, directory, items: [...queue.items, item] }
      },
      { requestId },
    )
    return queues.itemsOfRequest(requestId)[0] ?? item.id
  }

  return {
    async start({ id = createSessionId(), directory, title, metadata, permissionMode, permissions, prompt }) {
      const { agent, model } = prompt
      await assertAgentExists(openCode, directory, agent)
      const reference = model && { providerID: model.providerID, id: model.modelID, variant: model.variant }
      const body = { id, title, agent, location: { directory }, permissions, ...(model && !isAuto(model) && { model: reference }) }
      const { data: session } = await askOpenCode<{ data: SessionInfo }>(openCode, '/api/session', { method: 'POST', directory, body })
      if (metadata) await sessions.patchMetadata(id, metadata)
      if (permissionMode) await permissionModes.change(scopeOf(directory), id, permissionMode)
      const itemId = await enqueue(session, prompt)
      const created = { sessionId: id, directory, createdAt: session.time.created, promptDispatched: true, dispatchedAsCommand: false }
      notices.publish('morvalen:session-created', created)
      return { sessionId: id, itemId }
    },

    async send(sessionId, prompt) {
      const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
      if (sessions.isArchived(session)) throw new HttpFailure(409, 'The session is in the archive.', { code: 'session-archived' })
      await assertAgentExists(openCode, session.location.directory, prompt.agent)
      return { sessionId, itemId: await enqueue(session, prompt) }
    },
  }
}

const isAuto = ({ providerID, modelID }: SendConfig) => isAutoModel(providerID, modelID)

/** Model and agent as they were asked for, else as the session has them, else OpenCode's own choice. */
async function chooseConfig({ openCode, routing }: Needed, session: SessionInfo, { model, agent }: TypedPrompt): Promise<SendConfig> {
  if (model) return { ...model, agent }
  if (routing.isRouted(session.id)) return { ...autoModel, agent }
  const chosen = session.model ?? (await readOpenCodeData<ModelInfo | null>(openCode, '/api/model/default', session.location.directory))
  if (!chosen) throw new HttpFailure(409, 'There is no model yet. Choose one first.', { code: 'model-missing' })
  const { providerID, id: modelID } = chosen
  return { providerID, modelID, variant: session.model?.variant, agent }
}
