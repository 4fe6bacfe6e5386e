import { z } from 'zod'
import { isRecord } from '../lib/is-record'
import { longestObjective } from './sessions'

// Messages that wait at the server until their session has nothing else to do.

export const messageQueueCapability = 'message-queue'

/** When one more comes, the oldest goes. */
export const longestQueue = 20

const sendConfig = z.object({
  providerID: z.string().min(1),
  modelID: z.string().min(1),
  agent: z.string().optional(),
  variant: z.string().optional(),
})
export type SendConfig = z.output<typeof sendConfig>

const queueAttachment = z.object({
  id: z.string(),
  filename: z.string(),
  mimeType: z.string(),
  size: z.number(),
  url: z.string().regex(/^(data|file):/i),
  source: z.enum(['local', 'server', 'vscode']),
  serverPath: z.string().optional(),
  vscodePath: z.string().optional(),
  vscodeSource: z.enum(['file', 'selection']).optional(),
  sourceDocumentId: z.string().optional(),
})

/** "instruction": is written anew whenever the message is sent, so it doesn't come back when that is taken out to be edited. */
const queueContextEntry = z.union([
  z.object({ kind: z.literal('context'), text: z.string(), metadata: z.object({ morvalenContext: z.record(z.string(), z.unknown()) }) }),
  z.object({ kind: z.enum(['synthetic', 'instruction']), text: z.string() }),
])
export type QueueContextEntry = z.output<typeof queueContextEntry>

const hiddenKind = 'hidden'
/** Marks what stands hidden behind the user's words: when its prompt is taken back, it returns with them. */
export const hiddenMark = { morvalenContext: { kind: hiddenKind } }

export function contextMetadata(entry: QueueContextEntry): Record<string, unknown> | undefined {
  if (entry.kind === 'context') return entry.metadata
  return entry.kind === 'synthetic' ? hiddenMark : undefined
}

export function isHiddenContext({ morvalenContext }: Record<string, unknown> = {}): boolean {
  return isRecord(morvalenContext) && morvalenContext.kind === hiddenKind
}

/** Chosen by the sender. A request that comes again with the same one does nothing. */
const requestId = z.string().min(1).max(100)

export const newQueueItem = z.object({
  /** As the user typed it. */
  content: z.string(),
  /** As it will be sent. */
  text: z.string(),
  sendConfig,
  agentMention: z.string().optional(),
  attachments: z.array(queueAttachment).default([]),
  context: z.array(queueContextEntry).optional(),
  /** The names of skills that the user wants used. */
  skills: z.array(z.string()).optional(),
  requestId: requestId.optional(),
  /** The session works towards it from this message on. It takes the place of the goal that the session has by then. */
  goal: z
    .object({
      objective: z.string().min(1).max(longestObjective),
      tokenBudget: z.number().positive().nullable(),
      plan: z.object({ projectId: z.string(), planId: z.string() }).optional(),
      /** The message itself is the goal, and longer than one may be: the objective is only how it begins. */
      isCut: z.literal(true).optional(),
    })
    .optional(),
  /** The item was a part of this prompt, whose send failed. If the session has that prompt after all, the item is dropped. */
  sentAs: z.string().min(1).optional(),
  /**
   * The item is a command and on its way, or there: OpenCode takes no id for one, so nobody could tell later. Nothing sends it again
   * unasked, also when it comes back to the queue.
   */
  isCommandSent: z.boolean().optional(),
})
export type NewQueueItem = z.output<typeof newQueueItem>

export const queueItem = newQueueItem.extend({
  id: z.string(),
  createdAt: z.number(),
  /** Shown for an item without content. */
  contextPreview: z.string().optional(),
  /** The item comes from a scheduled task, and can be neither edited nor sent ahead of its turn. */
  scheduledTask: z.object({ projectId: z.string(), taskId: z.string() }).optional(),
})
export type QueueItem = z.output<typeof queueItem>

export const serverQueueSession = z.object({
  sessionId: z.string().min(1),
  directory: z.string(),
  items: z.array(queueItem),
  /** The item that is being delivered. */
  sendingId: z.string().nullable(),
  held: z.boolean(),
  /**
   * Why nothing goes out by itself. "turn": the session came back from the archive or went to another folder, or its last turn has
   * failed, and its queue goes on only after its next turn. "command": so does this one, since its first message is a command that has
   * failed. "agent": the agent that the first message is for is no longer there. "provider": nor is the provider of its model.
   * "unconfirmed": the first message is a command that may have arrived, and waits until the user sends or removes it.
   */
  waitsFor: z.enum(['turn', 'command', 'agent', 'provider', 'unconfirmed']).optional(),
})
export type ServerQueueSession = z.output<typeof serverQueueSession>

/** GET /api/message-queue. Sessions that are left out have an empty queue. A revision never goes back. */
export const queueSnapshot = z.object({ revision: z.number(), sessions: z.array(serverQueueSession) })
export type QueueSnapshot = z.output<typeof queueSnapshot>

/**
 * The answer to every change below /api/message-queue/sessions/{id}. `isRemoved`, after DELETE …/items/{itemId}: the item was still
 * waiting there, if only for an earlier try with the same `requestId`.
 */
export const queueChange = z.object({ session: serverQueueSession, revision: z.number(), isRemoved: z.boolean().optional() })
export type QueueChange = z.output<typeof queueChange>

/** POST …/items. Without `position` the item goes to the end. */
export const queueAddition = z.object({ directory: z.string().min(1), item: newQueueItem, position: z.int().nonnegative().optional() })
export type QueueAddition = z.output<typeof queueAddition>

/**
 * PUT …/order: by their ids, or the `requestId` of those that the sender has no answer for yet. Items that are not named, as they came
 * meanwhile, stay behind the others.
 */
export const queueOrder = z.object({ itemIds: z.array(z.string()) })

/** PUT …/hold: the queue waits while anybody holds it. `holder`: chosen by the caller, who ends no hold but its own. */
export const queueHold = z.object({ held: z.boolean(), holder: z.string().max(100).default('') })

/** POST …/items/{itemId}/take and POST …/take: what is taken belongs to the caller. Without `itemIds` the second takes all. */
export const queueTake = z.object({ requestId: requestId.optional(), itemIds: z.array(z.string()).optional() })
export const takenItem = queueChange.extend({ item: queueItem })
export const takenItems = queueChange.extend({ items: z.array(queueItem) })

/**
 * POST …/requests/{requestId}/settle, for whoever got no answer: the items that came or went by that request. One that
 * has not reached the server yet will do nothing when it does.
 */
export const settledRequest = z.object({ itemIds: z.array(z.string()) })
