/*
 * Checks the form of a custom provider and, when nothing is wrong, turns it into the request that
 * saves it. The checks give translation keys by field, and by row for models and headers; a single
 * one of them withholds the result. The configuration is then built as a difference from the form
 * as it was at the start, or in full when there was none. A typed key travels beside the
 * configuration, while the name of a variable goes into it.
 */
import { type CustomProvider, type ModelChange, providerId } from '../../../contract/config'
import type { TranslationKey } from '../../../i18n/translate'
import { patchBetween } from '../../../lib/value-patch'
import {
  type CustomHeaderRow,
  type CustomModelRow,
  type CustomProviderForm,
  type CustomProviderSaveRequest,
  isBlankModelRow,
  isServiceAddress,
  keyOfModel,
} from './provider-form'
import { defaultVariantSettings, packageOf, type Protocol } from './protocols'

/**
 * A field that is absent has no error; the values are translation keys, not finished text.
 */
type Errors<Field extends string> = { [Name in Field]?: TranslationKey }
export type ModelErrors = Errors<'id' | 'name' | 'contextWindow' | 'maxOutputTokens'>
export type HeaderErrors = Errors<'key' | 'value'>

export type FormCheck = {
  err: Errors<'providerID' | 'name' | 'baseURL'>
  /** In the order of the rows. */
  models: ModelErrors[]
  /**
   * One entry for each row here too, blank rows included, so that an index leads to its row.
   */
  headers: HeaderErrors[]
  /** Only when nothing is wrong. */
  result?: CustomProviderSaveRequest
}

type Checked = {
  form: CustomProviderForm
  existingProviderIDs: readonly string[]
  /** The ids of these providers may be taken again. */
  disabledProviders: readonly string[]
  /**
   * Set while an existing provider is edited, which may then keep its own id.
   */
  editingProviderID?: string
  /** What the form began with: only what differs from it is written. Left out: nothing is written yet. */
  initialForm?: CustomProviderForm
  /** Of the providers that there are. */
  listedPackages?: readonly string[]
}

const prefix = 'settings.providers.page.custom.error'

export function validateCustomProviderForm(checked: Checked): FormCheck {
  const { form } = checked
  const err = withoutEmpty({
    providerID: checkProviderId(checked),
    name: form.name.trim() ? undefined : `${prefix}.name.required`,
    baseURL: !form.baseURL.trim() ? `${prefix}.baseURL.required` : isServiceAddress(form.baseURL) ? undefined : `${prefix}.baseURL.format`,
  } satisfies FormCheck['err'])
  // Each row is compared with those before it only, so of two equal rows the later one carries the
  // error.
  const models = form.models.map((model, index) => checkModel(model, form.models.slice(0, index)))
  const headers = form.headers.map((header, index) => checkHeader(header, form.headers.slice(0, index)))
  if ([err, ...models, ...headers].some((errors) => Object.keys(errors).length > 0)) return { err, models, headers }

  // Undefined for an empty field and for "{env:NAME}" alike: the request then has no apiKey, and
  // buildConfig writes the variable as env.
  const { apiKey } = readKey(form.apiKey)
  const result: CustomProviderSaveRequest = {
    providerID: form.providerID.trim(),
    name: form.name.trim(),
    icon: form.icon,
    ...(apiKey && { apiKey }),
    config: buildConfig(form, checked),
  }
  return { err, models, headers, result }
}

function checkProviderId(checked: Checked): TranslationKey | undefined {
  const id = checked.form.providerID.trim()
  if (!id) return `${prefix}.providerID.required`
  if (!providerId.safeParse(id).success) return `${prefix}.providerID.format`
  const isTaken = checked.existingProviderIDs.includes(id) && !checked.disabledProviders.includes(id)
  return isTaken && checked.editingProviderID !== id ? `${prefix}.providerID.exists` : undefined
}

/** "{env:NAME}" names the variable that holds the key. */
function readKey(text: string): { apiKey?: string; variable?: string } {
  const typed = text.trim()
  const variable = /^\{env:\s*(\w+)\s*\}$/.exec(typed)?.[1]
  if (variable) return { variable }
  return typed ? { apiKey: typed } : {}
}

/**
 * A row without id or name is refused here, whereas a header row that is blank in both is passed
 * over.
 */
function checkModel(model: CustomModelRow, earlier: readonly CustomModelRow[]): ModelErrors {
  const { id, name, contextWindow, maxOutputTokens } = model
  const isTaken = earlier.some((other) => keyOfModel(other) === keyOfModel(model))
  return withoutEmpty({
    id: !id.trim() ? `${prefix}.required` : isTaken ? `${prefix}.duplicate` : undefined,
    name: name.trim() ? undefined : `${prefix}.required`,
    contextWindow: isCount(contextWindow) ? undefined : `${prefix}.positiveInteger`,
    maxOutputTokens: isCount(maxOutputTokens) ? undefined : `${prefix}.positiveInteger`,
  } satisfies ModelErrors)
}

/** An empty one states nothing. */
const isCount = (text: string) => /^0*[1-9]\d{0,14}$|^$/.test(text.trim())

/**
 * Names of HTTP headers ignore case, so "X-Team" and "x-team" are the same header.
 */
const nameOf = ({ key }: CustomHeaderRow) => key.trim().toLowerCase()

function checkHeader(header: CustomHeaderRow, earlier: readonly CustomHeaderRow[]): HeaderErrors {
  const [key, value] = [nameOf(header), header.value.trim()]
  if (!key && !value) return {}
  const isTaken = earlier.some((other) => nameOf(other) === key)
  return withoutEmpty({
    key: !key ? `${prefix}.required` : isTaken ? `${prefix}.duplicate` : undefined,
    value: value ? undefined : `${prefix}.required`,
  } satisfies HeaderErrors)
}

/**
 * The caller counts the keys of these objects, and a key that holds undefined would count as an
 * error.
 */
function withoutEmpty<Found extends object>(errors: Found): Found {
  return Object.fromEntries(Object.entries(errors).filter(([, error]) => error !== undefined)) as Found
}

// ---- what is written

/** Rows that are complete, as the header lines of a request. */
export function readHeaders(rows: readonly CustomHeaderRow[]): Record<string, string> {
  // Names keep the case in which they were typed. Of two rows with the same spelling the later one
  // wins.
  return Object.fromEntries(rows.map(({ key, value }) => [key.trim(), value.trim()]).filter(([key, value]) => key && value))
}

function buildConfig(form: CustomProviderForm, { initialForm, listedPackages }: Checked): CustomProvider {
  const toFields = ({ name, protocol, baseURL, headers, apiKey }: CustomProviderForm) => ({
    name: name.trim(),
    package: packageOf(protocol, listedPackages),
    env: readKey(apiKey).variable,
    settings: { baseURL: baseURL.trim() },
    headers: readHeaders(headers),
  })
  // Both sides pass through toFields, so blanks around a value are no change. Without an initial
  // form the comparison is with nothing, and the fields are written as new.
  const fields = patchBetween(initialForm ? toFields(initialForm) : {}, toFields(form)) as Omit<CustomProvider, 'models'>
  const models = buildModels(form, initialForm)
  return { ...fields, ...(Object.keys(models).length > 0 && { models }) }
}

/**
 * Gives the changes by model key: a full model for a new or renamed one, a patch for an edited
 * one, null for a removed one. Models that stayed the same are left out.
 */
function buildModels({ models, protocol }: CustomProviderForm, initialForm?: CustomProviderForm): NonNullable<CustomProvider['models']> {
  const former = initialForm?.models.filter((row) => !isBlankModelRow(row)) ?? []
  const kept = new Set<CustomModelRow>()
  const changes = models.flatMap((row): [string, ModelChange][] => {
    const key = keyOfModel(row)
    // The row comes first because it stays the same when the id is edited. The key finds a model
    // whose row was deleted and then typed in again.
    const before = former.find((other) => other.row === row.row) ?? former.find((other) => keyOfModel(other) === key)
    if (!before || !initialForm) return [[key, buildModel(row, protocol)]]
    kept.add(before)
    const formerKey = keyOfModel(before)
    // Under a new name all of it is written: of the former one the file may have a part only.
    if (formerKey !== key) return [[key, { formerKey, ...buildModel(row, protocol) }]]
    // Each side is built with its own protocol, so a switch of protocol also writes the default
    // variant settings that differ by it.
    const change = patchBetween(buildModel(before, initialForm.protocol), buildModel(row, protocol))
    return Object.keys(change).length > 0 ? [[key, change]] : []
  })
  const removed = former.filter((row) => !kept.has(row)).map((row) => [keyOfModel(row), null])
  // Removals come first because the later entry of a key wins. If "b" is removed and "a" is
  // renamed to "b", the null for "b" is replaced by the renamed model.
  return Object.fromEntries([...removed, ...changes])
}

function buildModel(row: CustomModelRow, protocol: Protocol): ModelChange {
  // An empty field becomes 0, which leaves that limit out below; with both empty there is no limit
  // at all.
  const [context, output] = [Number(row.contextWindow), Number(row.maxOutputTokens)]
  // "low, high low" gives low and high. An empty list is still written when the row had saved
  // variants, since that is how they are cleared.
  const variants = [...new Set(row.variants.split(/[\s,]+/).filter(Boolean))]
  return {
    modelID: row.id.trim(),
    name: row.name.trim(),
    ...((context || output) && { limit: { ...(context && { context }), ...(output && { output }) } }),
    ...(row.capabilitiesKnown && {
      capabilities: { tools: row.tools, input: [...row.inputCapabilities], output: [...row.outputCapabilities] },
    }),
    ...((variants.length > 0 || row.savedVariants) && {
      variants: variants.map((id) => ({ id, ...(row.savedVariants?.[id] ?? { settings: defaultVariantSettings(protocol, id) }) })),
    }),
  }
}
