import type { MessageRecord, PartRecord } from '../../runtime/opencode/records'

export type HistoryTarget = { directory: string; sessionID: string }

/** How much of a session's history is held, and what is being loaded. */
export type MessageLoaderSnapshot = {
  status: 'idle' | 'loading' | 'ready' | 'error'
  loadingKind: null | 'initial' | 'prefetch' | 'older' | 'refresh'
  error: Error | null
  /** The rest describes what the store holds. */
  resolved: boolean
  /** The number of messages that the loaded window covers. */
  limit: number
  /** Leads to the next older page. */
  cursor?: string
  /** The oldest message is loaded. */
  complete: boolean
  /** Raised whenever a load is superseded. */
  generation: number
  updatedAt?: number
}

/** A message that this window shows before the server has it. */
export type OptimisticMessage = { message: MessageRecord; parts: PartRecord[] }
