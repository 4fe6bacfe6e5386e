/*
 * Runs deriveProviderCardStatus and isAboutKey through tables of cases, without a server. The
 * first table follows the order in which the status is decided: a sign-in that has run out, then
 * the number of accounts, a key, the environment, and last whether signing in is needed at all.
 * The second fixes which complaints count as being about the key.
 */
import { expect, test } from 'vitest'
import { testProvider } from '../../test-catalogue'
import type { ProviderRecord } from '../provider-records'
import { isAboutKey } from './connect-with-key'
import type { IntegrationConnection, IntegrationRecord } from './integrations'
import { deriveProviderCardStatus } from './provider-status'

const account = (id: string, status?: IntegrationConnection['status']): IntegrationConnection => ({
  type: 'credential',
  id,
  label: id,
  method: 'oauth',
  status,
})
const variable: IntegrationConnection = { type: 'env', name: 'MILL_KEY' }
/**
 * With an address but no key in its settings, this one gets null where the plain provider beside
 * it gets 'signInNeeded'.
 */
const ownService = { ...testProvider('mill', 'coarse'), settings: { baseURL: 'http://localhost:4000/v1' } }
const provider = testProvider('mill', 'coarse')
const withKey = (apiKey: string) => ({ ...provider, settings: { apiKey } })
/**
 * A method other than 'key' is enough to make needsNoKey false, so even an own service then asks
 * for a sign-in.
 */
const variableMethod = { type: 'env' as const, names: ['MILL_KEY'] }

test.each<[string, IntegrationConnection[] | undefined, ProviderRecord | undefined, IntegrationRecord['methods'], unknown]>([
  [
    'a sign-in that has run out, before anything else',
    [account('a'), account('b', { status: 'needs_auth', message: 'Expired' })],
    provider,
    [],
    { kind: 'reauthNeeded' },
  ],
  ['several accounts', [account('a'), account('b')], provider, [], { kind: 'accounts', count: 2 }],
  ['an account beside a variable', [variable, account('a')], provider, [], { kind: 'connected' }],
  ['a key in the configuration', undefined, withKey(' key '), [], { kind: 'connected' }],
  ['a blank key in the configuration', [], withKey(' '), [], { kind: 'signInNeeded' }],
  ['only a variable', [variable], provider, [], { kind: 'environment' }],
  ['the access of the machine', undefined, Object.assign({ machineCredentials: true }, provider), [], { kind: 'environment' }],
  ['an integration without models', [], undefined, [], { kind: 'signInNeeded' }],
  ['nothing to sign in to', undefined, provider, [], null],
  ['a service of one’s own without a key', [], ownService, [{ type: 'key' }], null],
  ['a service whose key is in a variable that is missing', [], ownService, [{ type: 'key' }, variableMethod], { kind: 'signInNeeded' }],
  ['a known provider without an account', [], provider, [{ type: 'key' }], { kind: 'signInNeeded' }],
])('%s', (_name, connections, known, methods, expected) => {
  // Undefined connections mean no integration at all, while an empty list means one without
  // accounts. The first ends in null when nothing else speaks for the provider, the second can end
  // in 'signInNeeded'.
  const integration = connections && { id: 'mill', name: 'Mill', methods, connections }
  expect(deriveProviderCardStatus(integration, known)).toEqual(expected)
})

// The word "model" appears on both sides: it neither makes nor rules out a complaint about the
// key. A 401 counts, a 429 does not.
test.each([
  ['Incorrect API key provided', true],
  ['invalid x-api-key', true],
  ['Incorrect API key provided. Get one to use this model.', true],
  ['API key not valid. Pass a valid one to list models.', true],
  ['InvalidApiKey: no model can be used', true],
  ['Your API key has no access to this model', false],
  ['Error 401', true],
  ['Your credit balance is too low', false],
  ['Too many requests (429)', false],
])('%j is about the key: %s', (complaint, expected) => expect(isAboutKey(complaint)).toBe(expected))
