import type { FormAnswer } from '@opencode/client'
import { pause } from '../../../lib/pause'
import { ServerCallError } from '../../../runtime/call-server'
import { opencodeClient } from '../../../runtime/opencode/client'
import { OpenCodeApiError, runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { requestConfig } from '../../config-requests'
import { credentialsOf, readIntegration } from './integrations'
import { getAccountsDirectory } from './integrations-store'

export type KeyOutcome =
  | { kind: 'connected' }
  /** The key isn't kept. `reason`: the provider's own words. */
  | { kind: 'refused'; reason: string }
  /** The key is kept, but a first request has failed for another reason. */
  | { kind: 'doubtful'; reason: string }

export type ProviderKey = { providerId: string; integrationID: string; key: string; answer?: FormAnswer }

/**
 * Gives a key to OpenCode, which mostly only stores it: whether the provider takes it shows with the first request. So one is
 * made at once, and a key that is refused is taken back. Fails when OpenCode can't be reached.
 */
export async function connectWithKey({ providerId, integrationID, key, answer }: ProviderKey): Promise<KeyOutcome> {
  const runtime = captureRuntime()
  const directory = getAccountsDirectory()
  const client = opencodeClient.clientFor(directory)
  const before = new Set(credentialsOf(await readIntegration(integrationID, directory)).map(({ id }) => id))
  try {
    await runOpenCodeOperation('integration.connect.key', () => client.integration.connect.key({ integrationID, key, answer }))
  } catch (error) {
    if (!isRefusal(error)) throw withoutKey(error, key)
    return { kind: 'refused', reason: hideKey(error.detail, key) }
  }
  runtime.assertCurrent()
  const complaint = await tryProvider(providerId, directory)
  if (complaint === null) return { kind: 'connected' }
  const reason = hideKey(complaint, key)
  if (!isAboutKey(complaint)) return { kind: 'doubtful', reason }
  runtime.assertCurrent()
  const added = credentialsOf(await readIntegration(integrationID, directory)).filter(({ id }) => !before.has(id))
  for (const { id: credentialID } of added) {
    await runOpenCodeOperation('credential.remove', () => client.credential.remove({ credentialID }))
  }
  return { kind: 'refused', reason }
}

function isRefusal(error: unknown): error is OpenCodeApiError {
  return error instanceof OpenCodeApiError && error.status !== undefined && error.status < 500
}

/** Providers quote a wrong key. It shall neither be read over a shoulder nor stand in the console. */
export function hideKey(text: string, key: string): string {
  return text.replaceAll(key, '…')
}

function withoutKey(error: unknown, key: string): Error {
  return new Error(hideKey(error instanceof OpenCodeApiError ? error.detail : String(error), key))
}

/** Refusals have no common form. These are the words and numbers that stand in nearly all of them. */
export function isAboutKey(complaint: string): boolean {
  if (/\b401\b|(invalid|incorrect|wrong)[ _-]?(x-)?(api[ _-]?)?key|\bkey (is )?(not valid|invalid|incorrect|wrong)\b/i.test(complaint))
    return true
  // Many keys may use some models only.
  if (/\bmodels?\b/i.test(complaint)) return false
  return /\b(401|403)\b|api[ _-]?key|unauthori[sz]ed|authenticat|credential|forbidden|permission|invalid[ _-]?(key|token)/i.test(complaint)
}

// ---- the first request

const longestTrial = 20_000
/** A provider that was connected a moment ago may not have told its models yet. */
const mostTries = 5
const pauseForModels = 1_000

/** Asks a small model of this provider for one word. Answers what the provider has against it; null: nothing, or nobody can tell. */
export async function tryProvider(providerId: string, directory: string | null): Promise<string | null> {
  const body = {
    system: '',
    prompt: 'Answer with the word "ready".',
    preferredProviderID: providerId,
    restrictToPreferredProvider: true,
  }
  for (let tries = 1; ; tries += 1) {
    try {
      await requestConfig('/api/small-model/generate', {
        method: 'POST',
        body,
        directory,
        signal: AbortSignal.timeout(longestTrial),
      })
      return null
    } catch (error) {
      if (!(error instanceof ServerCallError)) return null
      const hasNoModel = error.status === 404
      // Without words of the provider there is nothing to tell.
      if (!hasNoModel) return /^OpenCode refused with status (?!401|403)/.test(error.message) ? null : error.message || null
      if (tries === mostTries) return null
      await pause(pauseForModels)
    }
  }
}
