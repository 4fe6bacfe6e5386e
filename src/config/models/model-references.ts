import { isRecord } from '../../lib/is-record'
import { parseModelReference, type ModelReference } from '../../runtime/opencode/model-reference'

/** "provider/model#variant", or null without a complete model. */
export function formatModelReference({ providerID, modelID, variant }: Partial<ModelReference>): string | null {
  if (!providerID || !modelID) return null
  return variant ? `${providerID}/${modelID}#${variant}` : `${providerID}/${modelID}`
}

/** The `model` of an OpenCode configuration, a text or a record there, as text; nothing when it names no model. */
export function normalizeConfigModel(value: unknown): string | undefined {
  if (typeof value === 'string') return parseModelReference(value) ? value.trim() : undefined
  if (!isRecord(value)) return undefined
  const [providerID, modelID, variant] = [value.providerID, value.model, value.variant].map(readText)
  return formatModelReference({ providerID, modelID, variant }) ?? undefined
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined
}
