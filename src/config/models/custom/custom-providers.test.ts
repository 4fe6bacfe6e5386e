/*
 * Follows a custom provider from the form to what is saved, and from a configuration or a
 * discovered model back into form rows. The checks start from one valid form and change a single
 * part of it, so an error can come only from that part. No initial form is passed, so
 * configurations are built in full, not as differences.
 */
import { expect, test } from 'vitest'
import { customProvider } from '../../../contract/config'
import { type FormCheck, validateCustomProviderForm } from './check-form'
import { customModelRowFromDiscovery } from './discover-models'
import { blankHeaderRow, blankModelRow, type CustomProviderForm, customProviderFormFromConfig } from './provider-form'

const model = { ...blankModelRow(), id: 'granite', name: 'Granite' }
/**
 * Valid as it stands: the blank header row counts as no header.
 */
const form: CustomProviderForm = {
  providerID: 'quarry',
  name: 'Quarry',
  icon: null,
  scope: 'user',
  protocol: 'anthropic',
  baseURL: 'https://quarry.example/v1',
  apiKey: 'secret',
  models: [model],
  headers: [blankHeaderRow()],
}

/**
 * The id "taken" belongs to a provider that is on, "off" to one that is disabled; `more` can
 * replace either list or add to the rules.
 */
function check(change: Partial<CustomProviderForm>, more: Partial<Parameters<typeof validateCustomProviderForm>[0]> = {}): FormCheck {
  const rules = { existingProviderIDs: ['taken', 'off'], disabledProviders: ['off'], ...more }
  return validateCustomProviderForm({ form: { ...form, ...change }, ...rules })
}

const error = 'settings.providers.page.custom.error'

// Expected rows stand in the order of the form, with {} holding the place of a row whose errors
// are not looked at. That is why the second header error is third in its list, after the blank
// row.
test.each<[string, Partial<CustomProviderForm>, Partial<FormCheck>]>([
  ['an id that stands for all providers', { providerID: '*' }, { err: { providerID: `${error}.providerID.format` } }],
  ['the id of another provider', { providerID: ' taken ' }, { err: { providerID: `${error}.providerID.exists` } }],
  ['an address of this page', { baseURL: 'javascript:alert(1)' }, { err: { baseURL: `${error}.baseURL.format` } }],
  [
    'two models that differ by blanks only',
    { models: [model, { ...model, id: ' granite ' }] },
    { models: [{}, { id: `${error}.duplicate` }] },
  ],
  ['a context of nothing', { models: [{ ...model, contextWindow: '0' }] }, { models: [{ contextWindow: `${error}.positiveInteger` }] }],
  [
    'two headers that differ by case only',
    { headers: [{ row: '1', key: 'X-Team', value: 'a' }, blankHeaderRow(), { row: '2', key: 'x-team', value: 'b' }] },
    { headers: [{}, {}, { key: `${error}.duplicate` }] },
  ],
])('refuses %s', (_name, change, expected) => {
  const { result, ...errors } = check(change)
  expect(result).toBeUndefined()
  // Lists must agree in length, but within a row only the named fields are compared.
  expect(errors).toMatchObject(expected)
})

test('the id of a provider that is off may be taken, and a provider that is edited keeps id and key', () => {
  expect(check({ providerID: 'off' }).result).toBeDefined()
  // The blank key is trimmed to nothing, so the request has no apiKey property instead of an empty
  // one.
  const { result } = check({ providerID: 'taken', apiKey: ' ' }, { editingProviderID: 'taken' })
  expect(result).toMatchObject({ providerID: 'taken' })
  expect(result).not.toHaveProperty('apiKey')
})

test('what is saved fits the server and holds no key', () => {
  // "low" is named twice but written once. It has no saved settings and gets the defaults of the
  // protocol, while "high" keeps its own.
  const thinking = { ...model, contextWindow: '1000', variants: 'low, high low', savedVariants: { high: { settings: { own: 1 } } } }
  const { result } = check({ apiKey: '{env:QUARRY_KEY}', models: [thinking] })
  // Parsing with the schema of the contract throws if the form builds something that does not fit
  // it.
  const config = customProvider.parse(result?.config)
  expect(result).not.toHaveProperty('apiKey')
  expect(config).toMatchObject({ env: 'QUARRY_KEY', models: { granite: { limit: { context: 1000 } } } })
  expect(config.models?.granite?.variants).toEqual([
    { id: 'low', settings: { thinking: { type: 'enabled', budgetTokens: 4000 } } },
    { id: 'high', settings: { own: 1 } },
  ])
  // Saved variants are still there, so the emptied field is written as an empty list and not left
  // out.
  const cleared = check({ models: [{ ...thinking, variants: '' }] }).result?.config
  expect(cleared?.models?.granite?.variants).toEqual([])
})

test('all headers of a provider show, wherever they stand', () => {
  // "x-team" stands in both places and the outer value "c" wins over "a"; "x-old" stands only in
  // the settings and is kept.
  const entry = { settings: { headers: { 'x-team': 'a', 'x-old': 'b' } }, headers: { 'x-team': 'c' } }
  expect(customProviderFormFromConfig('quarry', entry).headers).toMatchObject([
    { key: 'x-team', value: 'c' },
    { key: 'x-old', value: 'b' },
  ])
})

// The prefix "aisdk:" is left out only where the listed packages are written without it; with none
// listed it is there.
test.each([
  [[], 'aisdk:@ai-sdk/anthropic'],
  [['aisdk:@ai-sdk/openai'], 'aisdk:@ai-sdk/anthropic'],
  [['@ai-sdk/openai'], '@ai-sdk/anthropic'],
])('beside %j the package is written %s', (listedPackages, expected) => {
  expect(check({}, { listedPackages }).result?.config.package).toBe(expected)
})

test('of a discovered model the service knows more than the catalogue', () => {
  // The service states a context of 9, which wins over 5, but no output, so 7 comes from the
  // catalogue. Its name only repeats the id and gives way to "Granite 8B".
  const metadata = { name: 'Granite 8B', limit: { context: 5, output: 7 }, capabilities: { input: ['image'], tools: false } }
  expect(customModelRowFromDiscovery({ id: 'granite', name: 'granite', limit: { context: 9 }, metadata })).toMatchObject({
    name: 'Granite 8B',
    contextWindow: '9',
    maxOutputTokens: '7',
    inputCapabilities: ['image'],
    tools: false,
    metadataSource: 'provider-api',
  })
  // With neither a name nor limits from the service, the source is the catalogue.
  expect(customModelRowFromDiscovery({ id: 'granite', metadata }).metadataSource).toBe('catalogue')
})
