/*
 * Checks on real files that saving a provider's form writes what was changed in it and leaves the
 * rest alone. `save` takes the whole path: it asks the server for the sources, builds the form
 * from the merged entries, applies the change, validates the result and sends it back, with a
 * second request for a key. The tests first `put` their files, since `save` reads the texts it is
 * given but the server works on the disk. Then they compare either the raw text, where comments
 * and line ends count, or the parsed entry. Each test has a room of its own.
 */
import { parse } from 'jsonc-parser'
import { symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestRoom, type TestRoom } from '../../../../server/config/test-room'
import type { ConfigScope, ProviderSourceAnswer } from '../../../contract/config'
import { mergeConfig } from '../../../runtime/opencode/conversion/convert-records'
import { testProvider } from '../../test-catalogue'
import { validateCustomProviderForm } from './check-form'
import { type CustomProviderForm, customProviderFormForEdit } from './provider-form'

// The form of a provider with real configuration files: read, changed and saved as the application does it.

let room: TestRoom
beforeEach(() => void (room = openTestRoom()))
afterEach(() => room.close())

const user = 'config/opencode/opencode.json'
const upper = 'project/opencode.json'
const lower = 'project/part/opencode.json'

type Files = Readonly<Record<string, string>>
type Change = (form: CustomProviderForm) => Partial<CustomProviderForm>

async function save(files: Files, change: Change, { key = '' } = {}): Promise<void> {
  // The folder at work is the lowest one with a file: project/part if `lower` is given, otherwise
  // project, even if that has no file.
  const directory = join(room.disk, dirname(lower in files ? lower : upper))
  const { body } = await room.call('GET', '/api/provider/mill/source', undefined, directory)
  const { sources } = body as ProviderSourceAnswer
  const scope: ConfigScope = sources.project.exists ? 'project' : 'user'
  // The order is fixed here, from the user's file to the nearest one, whatever the order of the
  // keys in `files`.
  const documents = [user, upper, lower].filter((path) => path in files)
  const entries = documents.map((path) => ({ type: 'document' as const, info: parse(files[path]!.replace('\uFEFF', '')) }))
  const stored = mergeConfig(entries).providers?.mill
  // The form is built with the scope 'user', so the real one is laid over it. Of the headers it
  // gets only those in the entry of that scope.
  const initialForm = { ...customProviderFormForEdit(testProvider('mill'), stored, sources[scope].entry), scope }
  const form = { ...initialForm, ...change(initialForm) }
  const rules = { existingProviderIDs: ['mill'], disabledProviders: [], editingProviderID: 'mill', initialForm }
  const { result, ...errors } = validateCustomProviderForm({ form, ...rules })
  // The errors serve as the message, so a failure shows which field was turned down.
  expect(result, JSON.stringify(errors)).toBeDefined()
  const request = { providerID: 'mill', scope: form.scope, formerScope: scope, isNew: false, config: result!.config }
  expect(await room.call('PUT', '/api/provider', request, directory)).toMatchObject({ status: 200 })
  if (!key) return
  // Like the second write in `saveCustomProvider`: only the key, and no former scope.
  const withKey = { providerID: 'mill', scope: form.scope, isNew: false, config: { settings: { apiKey: key } } }
  expect(await room.call('PUT', '/api/provider', withKey, directory)).toMatchObject({ status: 200 })
}

function put(files: Files): void {
  for (const [path, text] of Object.entries(files)) room.put(path, text)
}

const readAll = (files: Files) => Object.fromEntries(Object.keys(files).map((path) => [path, room.read(path)]))
const provider = (path: string) => parse(room.read(path)).providers?.mill

/**
 * Has what a plain rewrite would lose: comments, trailing commas, two models with the same
 * `modelID`, and fields that no form shows, such as `timeout`, `body` and `cost`.
 */
const mill = `{
  // Ours
  "providers": {
    "mill": {
      "name": "Mill",
      "package": "own-package",
      "env": ["MILL_KEY", "OLD_KEY"],
      "settings": { "baseURL": "https://mill.test/v1", "headers": { "x-old": "o" }, "timeout": 5 },
      "headers": { "x-token": "s3cret" },
      "body": { "a": 1 },
      "models": {
        "fast": { "modelID": "qwen3", "cost": { "input": 1, "output": 2 } }, // cheap
        "slow": { "modelID": "qwen3", "settings": { "b": 2 }, "headers": { "x-slow": "1" } },
        "plain": { "limit": { "input": 9 }, "variants": [{ "id": "high", "body": { "c": 3 } }], "capabilities": { "tools": false } },
      },
    },
  },
}
`

// `named` is the file whose text holds the name that counts, and so the only one that a new name
// may change.
test.each<[name: string, files: Files, named: string]>([
  ['with comments and names of their own', { [user]: mill }, user],
  ['with Windows line ends and a mark at the beginning', { [user]: `\uFEFF${mill.replaceAll('\n', '\r\n')}` }, user],
  [
    "that the project's file adds a model to",
    { [user]: mill, [upper]: '{"providers":{"mill":{"name":"Mill","models":{"own":{}}}}}' },
    upper,
  ],
  ['that stand above the folder at work', { [user]: '{}', [upper]: mill, [lower]: '{ "model": "mill/fast" }' }, upper],
])('files %s change only where the form was changed', async (_name, files, named) => {
  put(files)
  // Saving an untouched form must leave every file as it was, to the last character.
  await save(files, () => ({}))
  expect(readAll(files)).toEqual(files)
  await save(files, () => ({ name: 'Windmill' }))
  // In the third case both files say "Mill", but only the project's may become "Windmill".
  expect(readAll(files)).toEqual({ ...files, [named]: files[named]!.replace('"Mill"', '"Windmill"') })
})

// Windows usually lets only privileged users make symbolic links.
test.skipIf(process.platform === 'win32')('a file behind a link stays there', async () => {
  put({ 'dotfiles/opencode.json': mill, 'config/opencode/AGENTS.md': '' })
  symlinkSync(join(room.disk, 'dotfiles/opencode.json'), join(room.disk, user))
  // `save` gets the text under the link's path, while the check reads the target: the write has to
  // follow the link.
  await save({ [user]: mill }, () => ({ name: 'Windmill' }))
  expect(room.read('dotfiles/opencode.json')).toBe(mill.replace('"Mill"', '"Windmill"'))
})

/**
 * Makes a change of the models out of a function: null removes a row, and an empty object keeps it
 * as it is. Rows go by their key, as "fast" and "slow" share the id "qwen3".
 */
const models = (change: (id: string, index: number) => object | null): Change => {
  return (form) => ({
    models: form.models.flatMap((row, index) => {
      const fields = change(row.key ?? row.id, index)
      return fields ? [{ ...row, ...fields }] : []
    }),
  })
}

test('a model keeps the name it is known by, and what no form shows goes along with a new id', async () => {
  const files = { [user]: mill }
  put(files)
  await save(
    files,
    models((key) => ({ fast: { id: 'qwen4' }, plain: { id: 'fine', contextWindow: '8' } })[key] ?? null),
  )
  // "fast" has a key apart from its id, so only its `modelID` changes. "plain" has none and moves
  // to "fine"; its old name now differs from the id and is written. The typed context of 8 joins
  // the stored input limit of 9. "slow" got null and is gone.
  expect(provider(user).models).toEqual({
    fast: { modelID: 'qwen4', cost: { input: 1, output: 2 } },
    fine: {
      modelID: 'fine',
      name: 'plain',
      limit: { input: 9, context: 8 },
      variants: [{ id: 'high', body: { c: 3 } }],
      capabilities: { tools: false, input: ['text'], output: ['text'] },
    },
  })
})

const shared = '{ "providers": { "mill": { "headers": { "x-team": "a" }, "models": { "own": {}, "plain": {} } } } }'

test("what the user has for all projects never comes into the project's file, and what is removed there stays away", async () => {
  // Puts an old key where the timeout was and takes out the line with the variables.
  const own = mill.replace('"timeout": 5', '"apiKey": "old"').replace(/"env".*/, '')
  const files = { [user]: own, [upper]: shared }
  put(files)
  await save(
    files,
    (form) => ({
      ...models((key) => (key === 'fast' || key === 'slow' ? {} : null))(form),
      headers: [...form.headers, { row: 'new', key: 'x-more', value: 'b' }],
    }),
    { key: 'new' },
  )
  // "own" stood only in the project's file and simply goes. "plain" is in the user's file as well,
  // so it has to be disabled here to stay away. "fast" and "slow" were kept, but aren't copied.
  expect(provider(upper)).toEqual({ headers: { 'x-team': 'a', 'x-more': 'b' }, models: { plain: { disabled: true } } })
  // The new key replaces the old one where that stands, in the user's file, although the project's
  // was edited.
  expect(room.read(user)).toBe(own.replace('"old"', '"new"'))
})

test("a key in place of a variable stays out of the project's file, too", async () => {
  const files = { [user]: mill.replace(', "OLD_KEY"', ''), [upper]: shared }
  put(files)
  await save(files, () => ({ apiKey: 'new' }), { key: 'new' })
  expect(room.read(upper)).toBe(shared)
  expect(provider(user)).toMatchObject({ settings: { apiKey: 'new' } })
})

test("a project's provider is laid over the user's own when it is to be there for all projects", async () => {
  const files = { [user]: mill, [upper]: shared, [lower]: '{ "providers": { "mill": { "name": "Lower" } } }' }
  put(files)
  await save(files, () => ({ scope: 'user' }))
  const before = parse(mill).providers.mill
  // The name comes from the lowest file and the headers of both sides are joined. The project's
  // empty "plain" takes nothing from the user's, and "own" is added.
  expect(provider(user)).toEqual({
    ...before,
    name: 'Lower',
    headers: { 'x-token': 's3cret', 'x-team': 'a' },
    models: { ...before.models, own: {} },
  })
  // The provider has moved, so neither file of the project may keep an entry that would still
  // cover the user's.
  expect([provider(upper), provider(lower)]).toEqual([undefined, undefined])
})
