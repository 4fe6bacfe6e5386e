import { create } from 'zustand'
import type { QueueContextEntry, QueueItem, SendConfig, ServerQueueSession } from '../../contract/message-queue'
import type { SettingValue } from '../../contract/settings'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerSettingBinding } from '../../runtime/settings/setting-bindings'
import type { AttachedFile } from '../attachments/attached-file'

// The server keeps the queues and delivers them. This is the window's copy.

export type { SendConfig }
export type QueuedContextEntry = QueueContextEntry

export type QueuedMessage = Omit<QueueItem, 'attachments'> & { attachments?: AttachedFile[] }

export type QueueTarget = { runtimeKey: string; directory: string; sessionId: string }

/** Null where there is no session to queue for. */
export function queueTarget(runtimeKey: string, directory?: string | null, sessionId?: string | null): QueueTarget | null {
  const folder = normalizeCandidatePath(directory)
  return folder && sessionId ? { runtimeKey, directory: folder, sessionId } : null
}

export type SessionQueue = {
  /** The next to be sent first. */
  messages: readonly QueuedMessage[]
  /** The messages that are on their way, to the agent or still to the server: nothing can be done with them. */
  sendingIds: readonly string[]
  held: boolean
  /** Why none of them goes out by itself. */
  waitsFor?: ServerQueueSession['waitsFor']
}

type MessageQueueState = {
  /** By session of the current server. A session keeps its queue when it moves to another folder. */
  queues: Readonly<Record<string, SessionQueue>>
  /** What Enter does while the agent works. */
  followUpBehavior: SettingValue<'followUpBehavior'>
}

export const useMessageQueueStore = create<MessageQueueState>()(() => ({ queues: {}, followUpBehavior: 'queue' }))

registerSettingBinding('followUpBehavior', {
  read: () => useMessageQueueStore.getState().followUpBehavior,
  write: (followUpBehavior) => useMessageQueueStore.setState({ followUpBehavior }),
})

const emptyQueue: SessionQueue = { messages: [], sendingIds: [], held: false }

export function queueOf({ queues }: MessageQueueState, target: QueueTarget | null): SessionQueue {
  return (target?.runtimeKey === getRuntimeKey() && queues[target.sessionId]) || emptyQueue
}

export function useSessionQueue(target: QueueTarget | null): SessionQueue {
  return useMessageQueueStore((state) => queueOf(state, target))
}

export function getQueueForTarget(target: QueueTarget | null): readonly QueuedMessage[] {
  return queueOf(useMessageQueueStore.getState(), target).messages
}

/** The messages that can be taken out to be sent now. */
export function getSendableQueue(target: QueueTarget | null): QueuedMessage[] {
  return sendableOf(queueOf(useMessageQueueStore.getState(), target))
}

export function sendableOf({ messages, sendingIds }: SessionQueue): QueuedMessage[] {
  return messages.filter(({ id, scheduledTask }) => !scheduledTask && !sendingIds.includes(id))
}

/** Nothing in it goes out by itself, as after an answer that has failed. */
export function isQueueWaitingForUser(target: QueueTarget | null): boolean {
  return queueOf(useMessageQueueStore.getState(), target).waitsFor !== undefined
}
