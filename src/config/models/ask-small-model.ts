import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useConfigStore } from '../config-store'
import { requestSmallModelGeneration } from './small-model'

/**
 * Has the model for small tasks write a text. Without one the model that chats here does; nothing of it shows in the chat. Rejects with
 * a sentence for the user.
 */
export async function askSmallModel(directory: string, system: string, prompt: string): Promise<string> {
  const runtime = captureRuntime()
  const { currentProviderId, currentModelId } = useConfigStore.getState()
  const request = {
    system, prompt, directory,
    preferredProviderID: currentProviderId || undefined, preferredModelID: currentModelId || undefined,
  }
  const response = await requestSmallModelGeneration(request, { notifyOnError: false })
  const answer: unknown = await response.json().catch(() => null)
  runtime.assertCurrent()
  if (response.status === 404) return askSession(directory, `${system}\n\n${prompt}`)
  if (response.ok && isRecord(answer) && typeof answer.text === 'string') return answer.text
  throw new Error(isRecord(answer) && typeof answer.error === 'string' ? answer.error : `HTTP ${response.status}`)
}

async function askSession(directory: string, prompt: string): Promise<string> {
  const { currentSessionId } = useSessionUiStore.getState()
  if (!currentSessionId) throw new Error(translateNow('gitView.commit.noSmallModel'))
  return opencodeClient.generateSessionText(currentSessionId, prompt, directory)
}
