/*
 * Prepares and makes the request that asks a small model how it understands a prompt. The caller
 * first chooses a model, then builds a digest of the conversation and passes both to the request.
 * Failures come back as result kinds, so the caller has one path for showing an answer.
 */
import { findTextProvider } from '../../config/models/auto-routing'
import { requestSmallModelGeneration } from '../../config/models/small-model'
import { readChatChoice } from '../../kit/pickers/use-session-selection'
import { isRecord } from '../../lib/is-record'
import { openChildStore } from '../../sessions/lists/child-store-sessions'
import {
  buildReadbackPrompt,
  formatReadbackTranscript,
  parseReadbackReadings,
  type ReadbackMessage,
  readbackSystemPrompt,
  selectReadbackMessages,
} from '../../shell/readback'
import { useUIStore } from '../../shell/ui-store'
import { buildVisibleMessageList } from '../../sync/messages/visible-message-list'
import { partsToPlainText } from '../context/plain-text'
import { foldSyntheticContextMessages } from '../transcript/turns/fold-context'
import type { ReadbackResult } from './readback-store'

/**
 * Handed to the plain text conversion as its limit for a field.
 */
const fieldLimit = 4_000

/** The recent conversation, as much of it as the user lets the small model see. */
export function buildReadbackDigest(sessionId: string | null | undefined, directory: string | null | undefined): string {
  const store = openChildStore(directory)
  if (!sessionId || !store) return ''
  const { list } = buildVisibleMessageList(store.getState(), sessionId, undefined)
  // Messages that have another role or come out without text are dropped before the selection, so
  // they don't use up its limits.
  const messages = foldSyntheticContextMessages(list).flatMap(({ info: { role }, parts }): ReadbackMessage[] => {
    if (role !== 'user' && role !== 'assistant') return []
    const text = partsToPlainText(parts, { user: role === 'user', fieldLimit }).trim()
    return text ? [{ role, text }] : []
  })
  const { readbackContextMode, readbackTurnLimit: exchanges, readbackUserLimit: userMessages } = useUIStore.getState()
  return formatReadbackTranscript(selectReadbackMessages(messages, readbackContextMode, { exchanges, userMessages }))
}

/** The model that is set for it, else the small one of the provider that the prompt would go to anyway. */
export type ReadbackModel = { model: string } | { preferredProviderID: string }

/**
 * A set model wins over the provider, and one of only spaces counts as not set. Null means that
 * neither was found, which the caller reports as "unconfigured".
 */
export function chooseReadbackModel(sessionId: string | null | undefined): ReadbackModel | null {
  const model = useUIStore.getState().readbackModel.trim()
  const preferredProviderID = findTextProvider(readChatChoice(sessionId ?? null)?.providerID)
  return model ? { model } : preferredProviderID ? { preferredProviderID } : null
}

type ReadbackRequest = { prompt: string; digest: string; sessionId?: string | null; model: ReadbackModel; signal: AbortSignal }

/** Never rejects. */
export async function requestReadback({ prompt, digest, sessionId, model, signal }: ReadbackRequest): Promise<ReadbackResult> {
  try {
    // The spread of `model` adds either `model` or `preferredProviderID`, never both. An absent
    // session id leaves its key out altogether.
    const response = await requestSmallModelGeneration(
      {
        prompt: buildReadbackPrompt(digest, prompt),
        system: readbackSystemPrompt,
        ...(sessionId && { sessionID: sessionId }),
        restrictToPreferredProvider: true,
        ...model,
      },
      { signal, notifyOnError: false },
    )
    // A body that isn't JSON becomes null and then an empty record, so the status still decides:
    // with a good status and no text the result is "failed".
    const answer: unknown = await response.json().catch(() => null)
    const { code, text } = isRecord(answer) ? answer : ({} as Record<string, unknown>)
    // A 404 is "unavailable" whatever the body says, and so is a 500 with the code
    // "small-model-unavailable"; a 500 without it is "failed".
    if (!response.ok) return { kind: response.status === 404 || code === 'small-model-unavailable' ? 'unavailable' : 'failed' }
    return typeof text === 'string' ? parseReadbackReadings(text) : { kind: 'failed' }
  } catch {
    // An aborted request ends here too. The caller checks its signal before storing the result, so
    // this "failed" isn't shown.
    return { kind: 'failed' }
  }
}
