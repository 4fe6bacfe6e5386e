/*
 * Checks the prompt texts against a fake server: the built-in definitions, rendering with the
 * user's overrides, the fallback when the server fails, and the splitting of older one-piece
 * texts. Each test starts with one override on the server and an emptied cache in the module, so
 * its first render has to ask the server.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../runtime/opencode/test-server'
import { resetStoresForRuntimeSwitch } from '../runtime/switch-reset'
import {
  getMagicPromptDefinition,
  normalizeMagicPromptOverrides,
  renderMagicPrompt,
  resetMagicPromptOverride,
  saveMagicPromptOverride,
} from './magic-prompts'
import { gitPrompts } from './magic-prompts/git'
import { planningPrompts } from './magic-prompts/planning'
import { sessionPrompts } from './magic-prompts/sessions'

let server: ReturnType<typeof createFakeServer>
let overrides: Record<string, string>
const todo = 'plan.todo.visible'

beforeEach(() => {
  overrides = { [todo]: 'Do {{ todo_text }} {{nothing}}now' }
  server = createFakeServer({
    'GET /api/magic-prompts': () => ({ version: 1, overrides }),
    [`PUT /api/magic-prompts/${todo}`]: ({ body }: { body: unknown }) => ({ overrides: { [todo]: (body as { text: string }).text } }),
    [`DELETE /api/magic-prompts/${todo}`]: { version: 2, overrides: {} },
  })
  // The module keeps the overrides in variables that outlive a test. This reset clears them;
  // without it, a later test would render the texts of the one before.
  resetStoresForRuntimeSwitch({ runtimeKey: 'first', previousRuntimeKey: 'old', apiBaseUrl: '', previousApiBaseUrl: '' })
})

test('every built-in text uses exactly the values that it names', () => {
  for (const id of Object.keys({ ...gitPrompts, ...planningPrompts, ...sessionPrompts })) {
    const { template, placeholders } = getMagicPromptDefinition(id)
    // The names are taken untrimmed, so a built-in placeholder written with inner spaces would not
    // match its key and would fail here.
    const used = new Set([...template.matchAll(/\{\{(.*?)\}\}/g)].map(([, name]) => name))
    const offered = placeholders.map(({ key }) => key)
    // Some values are only for the user's own texts.
    expect(offered, id).toEqual(expect.arrayContaining([...used]))
    expect(template.trim(), id).toBe(template)
  }
  // Every plain object inherits toString, so this id passes only a lookup that ignores inherited
  // keys.
  expect(() => getMagicPromptDefinition('toString')).toThrow('Unknown magic prompt id: toString')
})

test("the user's text is used, with the values as they are", async () => {
  // In a replacement string, "$&" would insert the matched placeholder. Here it has to come out
  // unchanged, and the braces inside the value must not be filled in a second pass.
  const values = { todo_text: '$& {{nothing}}' }
  expect(await Promise.all([renderMagicPrompt(todo, values), renderMagicPrompt(todo)])).toEqual(['Do $& {{nothing}} now', 'Do  now'])
  await saveMagicPromptOverride(todo, '')
  expect(await renderMagicPrompt(todo)).toBe('')
  expect(await resetMagicPromptOverride(todo)).toEqual({ version: 2, overrides: {} })
  expect(await renderMagicPrompt(todo, { todo_text: 'it' })).toBe('Take care of this to-do: it')
  // The two parallel renders share one load, and the later ones use what PUT and DELETE answered.
  expect(server.calls().filter((call) => call.startsWith('GET'))).toHaveLength(1)
})

test("without the server's answer the built-in text serves, and the server is asked again", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  server.answers['GET /api/magic-prompts'] = () => new Response(null, { status: 502 })
  expect(await renderMagicPrompt(todo, { todo_text: 'it' })).toBe('Take care of this to-do: it')
  // The failed load left nothing cached, so the second render asks again and gets the override:
  // "Do it now".
  server.answers['GET /api/magic-prompts'] = { overrides }
  expect(await renderMagicPrompt(todo, { todo_text: 'it' })).toBe('Do it now')
})

const commit = 'git.commit.generate'
const [visible, instructions] = [`${commit}.visible`, `${commit}.instructions`]

// In the first case the lines after "Write" are joined and trimmed, which removes the blank line
// and the last space. A part that is already given wins over the one split off, and the number 3
// is dropped.
test.each([
  ['a text of before', { [commit]: 'Write\n\nRules\nmore ' }, { [visible]: 'Write', [instructions]: 'Rules\nmore' }],
  ['one line', { [commit]: 'Write' }, { [visible]: 'Write' }],
  ['newer texts', { [commit]: 'Write\nRules', [visible]: '' }, { [visible]: '', [instructions]: 'Rules' }],
  ['no texts', { [commit]: 3 }, {}],
])('%s is read', (_, given, expected) => {
  // The old text stays under its own id beside its parts, so it belongs to the expected result.
  const texts = Object.entries(given).filter(([, text]) => typeof text === 'string')
  expect(normalizeMagicPromptOverrides({ overrides: given })).toEqual({ ...Object.fromEntries(texts), ...expected })
  expect(normalizeMagicPromptOverrides({ overrides: [given] })).toEqual({})
})
