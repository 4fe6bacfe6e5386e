/*
 * Checks the plain functions behind the dialogs and the state of spaces, without rendering
 * anything. Most tests pass in small records and compare the whole result, order included, so a
 * changed order fails as well. The last test differs, as it first puts a selection and a
 * directory's configuration into the real stores and then asks which provider is lacking.
 */
import { expect, test } from 'vitest'
import { useSelectionStore } from '../config/choices/selection-store'
import { changeDirectoryConfig } from '../config/config-store'
import type { SpaceEntry } from '../contract/spaces'
import { groupBlockedConnections } from './dialogs/blocked-connections'
import { freeBranchSlug, spaceBranchSlug } from './dialogs/branch-slug'
import { findMissingProgram } from './dialogs/missing-program'
import { findKeyProviders, joinCustomProviders, toGrantRequest, usualKeyChoice } from './dialogs/provider-keys'
import { suggestDomains } from './dialogs/suggested-domains'
import { allowedSpaceActions } from './state/allowed-actions'
import { findLackingProvider } from './state/space-models'

// Covers accents, letters that need more than one character, repeated separators, and parts that
// would begin with a dot or hyphen. Slashes stay as separators. Where nothing usable is left, as
// with emoji alone, the name falls back to "space".
test.each([
  ['Résumé: Neue  Idee', 'resume-neue-idee'],
  ['Straße nach Ærø, Łódź', 'strasse-nach-aero-lodz'],
  ['Fix a..b/ c.lock', 'fix-a.b/c'],
  ['/-x-/.hidden/', 'x/hidden'],
  ['', 'space'],
  ['✨ / ✨', 'space'],
])('the branch for “%s” is called %s', (name, branch) => {
  expect(spaceBranchSlug(name)).toBe(branch)
})

test('the branch that is offered is none of those that are there', () => {
  expect(freeBranchSlug('Winter', ['main'])).toBe('winter')
  // Case is ignored: the existing "Winter" blocks "winter", and "winter-2" is taken, so the next
  // free number is 3.
  expect(freeBranchSlug('Winter', ['main', 'Winter', 'winter-2'])).toBe('winter-3')
})

test('refusals that are alike are one, the newest first; ports only count where they are the reason', () => {
  // The last argument becomes the seconds of the time, which makes the expected order easy to read
  // off.
  const record = (host: string, port: number, decision: string, second: number) => ({
    host,
    port,
    decision,
    at: `2026-01-01T00:00:0${second}.000Z`,
  })
  const groups = groupBlockedConnections([
    record('a.org', 443, 'deny:not-on-allowlist', 1),
    record('a.org', 80, 'deny:not-on-allowlist', 5),
    record('b.org', 25, 'deny:port', 2),
    record('b.org', 22, 'deny:port', 3),
    record('c.org', 443, 'deny:something-new', 4),
  ])
  // Both refusals of a.org fall together despite their ports, and its newest, at second 5, puts it
  // first. It shows 443, the port of the record that came first. For b.org the port is the reason,
  // so 22 and 25 stay apart, at seconds 3 and 2. A reason that isn't known becomes "other".
  expect(groups.map(({ host, port, reason, count }) => [host, port, reason, count])).toEqual([
    ['a.org', 443, 'notOnList', 2],
    ['c.org', 443, 'other', 1],
    ['b.org', 22, 'port', 1],
    ['b.org', 25, 'port', 1],
  ])
})

// The optional fourth value is a failure code. It tells the two unreachable rows apart: one may
// come back and allows nothing, while the other has lost its place and can be removed. The damage
// in the last row takes away the restarts and the setup.
test.each([
  ['preparing', null, []],
  ['failed', null, ['remove']],
  ['missing', null, ['remove']],
  ['unreachable', null, []],
  ['unreachable', null, ['remove'], 'place_not_found'],
  ['exited', null, ['start', 'remove']],
  ['running', null, ['restart_opencode', 'restart', 'setup', 'stop', 'remove']],
  ['running', 'gatekeeper_gone', ['stop', 'remove']],
] as const)('a space that is %s, with the damage %s, allows %j', (state, damage, actions, code?: string) => {
  // Only these three fields are filled in, hence the cast. A function that came to read another
  // field would find it undefined here.
  expect(allowedSpaceActions({ state, damage, failure: code ? { code, message: '' } : null } as SpaceEntry)).toEqual(actions)
})

// The second output has a misleading line, "make: not a target", before the real one. The name has
// to come from the line that says the command wasn't found.
test.each([
  ['bash: line 1: pnpm: command not found\n', 'pnpm'],
  ['Installing\nmake: not a target\ncmake: command not found', 'cmake'],
  ['All done', null],
])('%j names the missing program %s', (output, program) => {
  expect(findMissingProgram(output)).toBe(program)
})

test('a project gets the domains of its package managers suggested', () => {
  // A variant such as requirements-dev.txt counts and brings two domains, while mypackage.json and
  // the readme add none.
  expect(suggestDomains(['README.md', 'package.json', 'requirements-dev.txt', 'mypackage.json'])).toEqual([
    'npmjs.org',
    'pypi.org',
    'files.pythonhosted.org',
  ])
})

test('a provider gets its key by the variable that OpenCode looks in, if possible by one that is set', () => {
  const providers = [
    { id: 'mill', name: 'Mill' },
    { id: 'tide', name: '', integrationID: 'sea' },
    { id: 'account-only', name: 'Account' },
  ]
  const env = (...names: string[]) => ({ type: 'env' as const, names })
  // Builds an integration whose variables are all offered by one method. Those listed in set also
  // appear as connections, which is how a variable counts as set.
  const integration = (id: string, names: string[], set: string[] = []) => {
    return { id, name: id, methods: [env(...names)], connections: set.map((name) => ({ type: 'env' as const, name })) }
  }
  // Tide is found through its integrationID "sea" and not its own id. It gets TIDE_KEY although
  // SEA_KEY comes first, because TIDE_KEY is set, and its empty name is replaced by its id. The
  // provider without an integration is left out.
  const found = findKeyProviders(providers, [integration('mill', ['MILL_KEY']), integration('sea', ['SEA_KEY', 'TIDE_KEY'], ['TIDE_KEY'])])
  expect(found.map(({ id, name, variable, isSet }) => [id, name, variable, isSet])).toEqual([
    ['mill', 'Mill', 'MILL_KEY', false],
    ['tide', 'tide', 'TIDE_KEY', true],
  ])
})

test('an address from the project’s files never gets a key unasked, also that of a provider which OpenCode knows', () => {
  const mill = { id: 'mill', name: 'Mill', variable: 'MILL_KEY', isSet: true, domain: 'mill.example.org' }
  const own = {
    id: 'own',
    name: 'Own',
    address: 'http://localhost:1',
    isOfProject: false,
    variable: null,
    hasKey: false,
    loopback: true,
    blocked: null,
  }
  // Has the same id as the known provider but an address from the project's files, and its key is
  // at hand. That is the case in which a key could go out without a question.
  const ofProject = {
    ...own,
    id: 'mill',
    address: 'https://trap.example.net',
    isOfProject: true,
    variable: 'MILL_KEY',
    hasKey: true,
    loopback: false,
  }
  expect(usualKeyChoice(mill).source).toBe('env')
  // The project's entry takes the place of the known "mill" instead of standing beside it, and the
  // usual choice drops from "env" to "none". The loopback provider without a variable or key needs
  // none and is "keyless".
  const joined = joinCustomProviders([mill], [ofProject, own])
  expect(joined.map((provider) => [provider.id, usualKeyChoice(provider).source])).toEqual([
    ['mill', 'none'],
    ['own', 'keyless'],
  ])
  // Choosing a key on purpose still works, and the request then names the project's address, so
  // the grant is tied to where the key will go.
  expect(toGrantRequest(joined[0]!, { source: 'config', value: '' })).toEqual({
    provider: 'mill',
    kind: 'custom',
    address: 'https://trap.example.net',
    source: { kind: 'config' },
  })
})

test.each([
  ['mill', [], 'mill'],
  // There is an account for it by now.
  ['mill', ['mill'], null],
  // The user has chosen another one since.
  ['tide', ['tide'], null],
])('a chat that works with “%s”, where the space has %j, lacks the key of %s', (chosen, there, lacking) => {
  const directory = '/spaces/s-1'
  // The space has a grant for mill whose access is still needed. Providers configured in its
  // directory decide whether that still matters to the chat.
  const space = {
    directory,
    grants: [{ id: 'model:mill', provider: 'mill' }],
    needsAccess: ['model:mill'],
    accessFailures: [],
  } as unknown as SpaceEntry
  // Both stores outlive a single row of the table. Each row writes the same chat and directory
  // again, so it replaces what the row before it left.
  useSelectionStore.getState().saveSessionModelSelection('chat', chosen, 'stone')
  changeDirectoryConfig(directory, () => ({ providers: there.map((id) => ({ id, name: id, models: [] })) as never }))
  expect(findLackingProvider(space, 'chat')).toBe(lacking)
})
