import type { SendConfig } from '../../../src/contract/message-queue'

/** "provider/model" or "provider/model#variant", as settings and files name a model. Null for any other text. */
export function parseModelName(text: string | undefined): Pick<SendConfig, 'providerID' | 'modelID' | 'variant'> | null {
  const [, providerID, modelID, variant] = /^([^/#\s]+)\/([^#]+)(?:#([^#]+))?$/.exec(text?.trim() ?? '') ?? []
  return providerID && modelID ? { providerID, modelID, variant } : null
}
