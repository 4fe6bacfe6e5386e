import type { ConfigScope, CustomProvider } from '../../../contract/config'
import { isRecord } from '../../../lib/is-record'
import { parseUrl } from '../../../lib/parse-url'
import { randomId } from '../../../lib/random-id'
import type { ProviderRecord } from '../provider-records'
import { type Protocol, protocolOfPackage } from './protocols'

type VariantSettings = Record<string, unknown>

/** Texts are as they were typed. */
export type CustomModelRow = {
  row: string
  /** The name that the configuration has for the model. Left out: its id. */
  key?: string
  id: string
  name: string
  contextWindow: string
  maxOutputTokens: string
  inputCapabilities: readonly string[]
  outputCapabilities: readonly string[]
  /** The model can call tools. */
  tools: boolean
  /** Only what somebody has stated is written. */
  capabilitiesKnown: boolean
  /** Ids, with commas between them. */
  variants: string
  /** What is stored for each of them. */
  savedVariants?: Readonly<Record<string, VariantSettings>>
  /** Where the values come from; left out: from the user. */
  metadataSource?: 'provider-api' | 'catalogue'
}

export type CustomHeaderRow = { row: string; key: string; value: string }

export type CustomProviderForm = {
  providerID: string
  name: string
  /** Null: the provider's own logo. */
  icon: string | null
  /** Whose configuration it stands in. */
  scope: ConfigScope
  protocol: Protocol
  baseURL: string
  /** A key, or "{env:NAME}" for the variable that holds it. Empty: the present one stays, or the service needs none. */
  apiKey: string
  models: readonly CustomModelRow[]
  headers: readonly CustomHeaderRow[]
}

export function blankModelRow(): CustomModelRow {
  return {
    row: randomId(),
    id: '',
    name: '',
    contextWindow: '',
    maxOutputTokens: '',
    variants: '',
    inputCapabilities: ['text'],
    outputCapabilities: ['text'],
    tools: true,
    capabilitiesKnown: false,
  }
}

export function blankHeaderRow(): CustomHeaderRow {
  return { row: randomId(), key: '', value: '' }
}

export const keyOfModel = ({ key, id }: CustomModelRow) => key ?? id.trim()

export const isBlankModelRow = ({ id, name }: CustomModelRow) => !id.trim() && !name.trim()

export function blankProviderForm(): CustomProviderForm {
  return {
    providerID: '',
    name: '',
    icon: null,
    scope: 'user',
    protocol: 'openai-compatible',
    baseURL: '',
    apiKey: '',
    models: [blankModelRow()],
    headers: [blankHeaderRow()],
  }
}

// ---- from what is stored

/** As OpenCode's configuration has it, or as OpenCode lists it: nothing in it is certain. */
type ProviderEntry = Readonly<Record<string, unknown>>

export function customProviderFormFromConfig(id: string, entry: ProviderEntry): CustomProviderForm {
  const settings = recordOf(entry.settings)
  const models = listModels(entry.models)
  const [variable] = Array.isArray(entry.env) ? entry.env.filter(isFilled) : []
  return {
    providerID: id,
    name: isFilled(entry.name) ? entry.name : id,
    icon: null,
    scope: 'user',
    protocol: protocolOf(entry) ?? 'openai-compatible',
    baseURL: typeof settings.baseURL === 'string' ? settings.baseURL : '',
    apiKey: variable ? `{env:${variable.trim()}}` : '',
    models: models.length > 0 ? models.map(toModelRow) : [blankModelRow()],
    headers: toHeaderRows(entry),
  }
}

function toHeaderRows(entry: ProviderEntry): CustomHeaderRow[] {
  const headers = Object.entries({ ...recordOf(recordOf(entry.settings).headers), ...recordOf(entry.headers) })
  const rows = headers.flatMap(([key, value]) => (typeof value === 'string' ? [{ ...blankHeaderRow(), key, value }] : []))
  return rows.length > 0 ? rows : [blankHeaderRow()]
}

/**
 * What is written counts more than what OpenCode makes of it. `stored`: the provider's entry in all files of the configuration,
 * `own`: in the one that will be changed. Only its headers show: those of another file may be secrets that don't belong in it.
 */
export function customProviderFormForEdit(
  provider: ProviderRecord,
  stored: ProviderEntry | undefined,
  own: ProviderEntry = {},
  icon: string | null = null,
): CustomProviderForm {
  const models = provider.models.map((model) => ({ ...model, variants: undefined }))
  const listed = customProviderFormFromConfig(provider.id, { ...provider, models })
  const headers = toHeaderRows(own)
  if (!stored) return { ...listed, icon, headers }
  const written = customProviderFormFromConfig(provider.id, stored)
  return {
    ...written,
    icon,
    headers,
    name: isFilled(stored.name) ? written.name : listed.name,
    protocol: stored.package ? written.protocol : listed.protocol,
    baseURL: written.baseURL || listed.baseURL,
    models: listModels(stored.models).length > 0 ? written.models : listed.models,
  }
}

export function looksLikeCustomProvider(entry: ProviderEntry): boolean {
  const { baseURL } = recordOf(entry.settings)
  return (typeof baseURL === 'string' && isServiceAddress(baseURL)) || protocolOf(entry) !== undefined
}

export function isServiceAddress(text: string): boolean {
  return /^https?:$/.test(parseUrl(text.trim())?.protocol ?? '')
}

function protocolOf(entry: ProviderEntry): Protocol | undefined {
  const packages = [entry.package, ...listModels(entry.models).map((model) => model.package)]
  return packages.map(protocolOfPackage).find((protocol) => protocol !== undefined)
}

/** OpenCode lists models, the configuration names them. */
function listModels(models: unknown): ProviderEntry[] {
  if (Array.isArray(models)) return models.filter(isRecord)
  const named = Object.entries(recordOf(models)).map(([id, model]): ProviderEntry => ({ ...recordOf(model), id }))
  return named.filter(({ disabled }) => disabled !== true)
}

function toModelRow(model: ProviderEntry): CustomModelRow {
  const id = [model.modelID, model.id].find(isFilled) ?? ''
  const { context, output } = recordOf(model.limit)
  const capabilities = isRecord(model.capabilities) ? model.capabilities : undefined
  const variants = Array.isArray(model.variants) ? model.variants.filter(isRecord).filter((variant) => isFilled(variant.id)) : undefined
  return {
    ...blankModelRow(),
    ...(isFilled(model.id) && model.id !== id && { key: model.id }),
    id,
    name: [model.name, model.id].find(isFilled) ?? id,
    contextWindow: countText(context),
    maxOutputTokens: countText(output),
    ...(capabilities && {
      capabilitiesKnown: true,
      inputCapabilities: textsOf(capabilities.input),
      outputCapabilities: textsOf(capabilities.output),
      tools: capabilities.tools !== false,
    }),
    ...(variants && {
      variants: variants.map((variant) => String(variant.id)).join(', '),
      savedVariants: Object.fromEntries(variants.map(({ id: variantId, ...settings }) => [String(variantId), settings])),
    }),
  }
}

function recordOf(value: unknown): ProviderEntry {
  return isRecord(value) ? value : {}
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

function countText(value: unknown): string {
  return typeof value === 'number' && value > 0 ? String(value) : ''
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((one) => typeof one === 'string') : ['text']
}

export type CustomProviderSaveRequest = {
  providerID: string
  name: string
  icon: string | null
  /** Left out where a variable holds it, where the present one stays, and where none is needed. */
  apiKey?: string
  config: CustomProvider
}
