import { expect, test } from 'vitest'
import { testProvider } from '../../test-catalogue'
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
const ownService = { ...testProvider('mill', 'coarse'), settings: { baseURL: 'http://localhost:4000/v1' } }
const askingFor = (...methods: IntegrationRecord['methods']) => [{ id: 'mill', name: 'Mill', methods, connections: [] }]

test.each([
  [
    'a sign-in that has run out, before anything else',
    [account('a'), account('b', { status: 'needs_auth', message: 'Expired' })],
    {},
    { kind: 'reauthNeeded' },
  ],
  ['several accounts', [account('a'), account('b')], {}, { kind: 'accounts', count: 2 }],
  ['an account beside a variable', [variable, account('a')], {}, { kind: 'connected' }],
  ['a key in the configuration', undefined, { optionsApiKey: ' key ' }, { kind: 'connected' }],
  ['a blank key in the configuration', [], { optionsApiKey: ' ' }, { kind: 'signInNeeded' }],
  ['only a variable', [variable], {}, { kind: 'environment' }],
  ['the access of the machine', undefined, { machineCredentials: true }, { kind: 'environment' }],
  ['no account', [], {}, { kind: 'signInNeeded' }],
  ['nothing to sign in to', undefined, {}, null],
  ['a service of one’s own without a key', [], { provider: ownService, integrations: askingFor({ type: 'key' }) }, null],
  [
    'a service whose key is in a variable that is missing',
    [],
    { provider: ownService, integrations: askingFor({ type: 'key' }, { type: 'env', names: ['MILL_KEY'] }) },
    { kind: 'signInNeeded' },
  ],
  ['a known provider without an account', [], { provider: testProvider('mill', 'coarse') }, { kind: 'signInNeeded' }],
])('%s', (_name, connections, more, expected) => {
  const integrations = connections ? [{ id: 'mill', name: 'Mill', methods: [], connections }] : []
  expect(deriveProviderCardStatus({ integrations, providerId: 'mill', ...more })).toEqual(expected)
})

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
