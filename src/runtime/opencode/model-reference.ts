import type { ModelRef } from '@opencode/client'

/** A model as settings and configuration name it. OpenCode's own records say `id` where this says `modelID`. */
export type ModelReference = { providerID: string; modelID: string; variant?: string }

/** Takes a reference or a model as OpenCode's records hold it. */
export function toOpenCodeModel(model: ModelReference | ModelRef): ModelRef {
  const { providerID, variant } = model
  const id = 'modelID' in model ? model.modelID : model.id
  return variant ? { providerID, id, variant } : { providerID, id }
}

/**
 * Reads "provider/model" or "provider/model#variant". The model's id may hold further slashes. `fallbackVariant` counts
 * when the text has no "#" at all.
 */
export function parseModelReference(text: string, fallbackVariant?: string): ModelReference | null {
  const trimmed = text.trim()
  const slash = trimmed.indexOf('/')
  const providerID = trimmed.slice(0, slash)
  if (slash < 1 || providerID.includes('#')) return null

  const rest = trimmed.slice(slash + 1)
  const mark = rest.indexOf('#')
  const modelID = mark < 0 ? rest : rest.slice(0, mark)
  if (!modelID) return null
  const variant = mark < 0 ? fallbackVariant?.trim() : rest.slice(mark + 1)
  return variant && !variant.includes('#') ? { providerID, modelID, variant } : { providerID, modelID }
}
