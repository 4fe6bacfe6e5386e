/*
 * Asks the server which models a provider's service offers and turns each model it names into a
 * row of the provider form.
 */
import type { DiscoveredModel, ModelDiscovery } from '../../../contract/config'
import { withCode } from '../../../lib/error-code'
import { isRecord } from '../../../lib/is-record'
import { requestConfig } from '../../config-requests'
import { blankModelRow, type CustomModelRow } from './provider-form'

/** The models that a service says it has. */
export async function discoverCustomProviderModels(request: ModelDiscovery, directory: string | null): Promise<DiscoveredModel[]> {
  const answer = await requestConfig('/api/provider/discover-models', { method: 'POST', body: request, directory })
  const models = isRecord(answer) ? answer.models : undefined
  if (!Array.isArray(models)) throw withCode(new Error('The server did not answer with models'), 'unusable-answer')
  return models
}

export function customModelRowFromDiscovery({ id, name, limit, capabilities: stated, metadata }: DiscoveredModel): CustomModelRow {
  const capabilities = stated ?? metadata?.capabilities
  // A limit or capabilities stated by the service itself make it the source, even if the catalogue
  // fills in the rest. With neither these nor metadata it is undefined, and the row gets no
  // source.
  const source = limit || stated ? 'provider-api' : metadata && 'catalogue'
  // A limit of 0 counts as unknown: the metadata's limit takes its place, or else the empty text.
  // A name that only repeats the id gives way to the metadata's name.
  return {
    ...blankModelRow(),
    id,
    name: name && name !== id ? name : (metadata?.name ?? id),
    contextWindow: String(limit?.context || metadata?.limit?.context || ''),
    maxOutputTokens: String(limit?.output || metadata?.limit?.output || ''),
    ...(capabilities && {
      capabilitiesKnown: true,
      inputCapabilities: capabilities.input ?? ['text'],
      outputCapabilities: capabilities.output ?? ['text'],
      tools: capabilities.tools ?? true,
    }),
    ...(source && { metadataSource: source }),
  }
}
