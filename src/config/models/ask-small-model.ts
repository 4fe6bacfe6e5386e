/*
 * Gets a short text from the small model of the server, and falls back to the open session when
 * the server answers 404. Both ways resolve to the plain text or reject, and no error is shown
 * from here.
 */
import { translateNow } from '../../i18n/translate-now'
import { withCode } from '../../lib/error-code'
import { isRecord } from '../../lib/is-record'
import { readRefusal } from '../../runtime/call-server'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useConfigStore } from '../config-store'
import { findTextProvider } from './auto-routing'
import { requestSmallModelGeneration } from './small-model'

/** Has the model for small tasks write a text. Without one the model that chats here does; nothing of it shows in the chat. */
export async function askSmallModel(directory: string, system: string, prompt: string): Promise<string> {
  // Taken before the first wait, so that an answer that arrives after a switch of the runtime is
  // rejected by assertCurrent instead of being used.
  const runtime = captureRuntime()
  const { currentProviderId, currentModelId } = useConfigStore.getState()
  const request = {
    system,
    prompt,
    directory,
    preferredProviderID: findTextProvider(currentProviderId),
    preferredModelID: currentModelId || undefined,
  }
  const response = await requestSmallModelGeneration(request, { notifyOnError: false })
  runtime.assertCurrent()
  // A session has no separate place for the system text here, so it goes in front of the prompt.
  // Any other refusal is thrown.
  if (response.status === 404) return askSession(directory, `${system}\n\n${prompt}`)
  if (!response.ok) throw await readRefusal(response)
  // A body that is no JSON becomes null and so ends in the 'unusable-answer' error below.
  const answer: unknown = await response.json().catch(() => null)
  runtime.assertCurrent()
  if (isRecord(answer) && typeof answer.text === 'string') return answer.text
  throw withCode(new Error('The small model has answered no text'), 'unusable-answer')
}

async function askSession(directory: string, prompt: string): Promise<string> {
  const { currentSessionId } = useSessionUiStore.getState()
  if (!currentSessionId) throw new Error(translateNow('gitView.commit.noSmallModel'))
  return opencodeClient.generateSessionText(currentSessionId, prompt, directory)
}
