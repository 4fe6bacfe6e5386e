import { isRecord } from '../../../src/lib/is-record'

/** A model as documents of OpenCode name it: a text like "provider/model#variant", or an object. */
export function formatModel(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (!isRecord(value) || typeof value.providerID !== 'string' || typeof value.model !== 'string') return undefined
  return `${value.providerID}/${value.model}${typeof value.variant === 'string' ? `#${value.variant}` : ''}`
}
