/*
 * Pins down the pure functions behind the suggestion lists: finding a trigger at the caret,
 * replacing it with a completion, merging commands and ranking paths. No component is rendered.
 * Tables mark the caret with "|", which is taken out before the call.
 */
import { expect, it } from 'vitest'
import { listCommandSuggestions } from './command-suggestions'
import { rankMentionSearchResults } from './mention-results'
import { completeTrigger } from './complete-trigger'
import { findTrigger, findTriggerIn } from './triggers'

it.each([
  ['/un|do', 'command un'],
  ['see @src/a|', 'mention src/a'],
  ['@pkg/@scope|', 'mention pkg/@scope'],
  ['请看@|', 'mention '],
  ['use $dep|', 'skill dep'],
  ['(#te|', 'snippet te'],
  ['/undo |', null],
  ['/usr/bin|', null],
  ['a /un|', null],
  ['me@host|', null],
  ['fix #12|', null],
  ['costs $5|', null],
  ['echo $HOME|', null],
  ['##|', null],
])('finds in %j: %s', (marked, expected) => {
  // The index found in the marked text is also the caret in the cleaned one: "/un|do" becomes
  // "/undo" with the caret at 3, hence the query "un".
  const trigger = findTrigger(marked.replace('|', ''), marked.indexOf('|'))
  expect(trigger && `${trigger.kind} ${trigger.query}`).toBe(expected)
})

it('finds the same far into a text, and takes nothing there for its beginning', () => {
  const find = (text: string) => findTriggerIn({ getText: (from, to) => text.slice(from, to) }, text.length)
  expect(find(`${'a '.repeat(500)}@src`)).toEqual({ kind: 'mention', start: 1000, query: 'src' })
  // A sign far back must still be judged by what stands before it. The lengths 195 to 204 move it
  // one place at a time, so that an error at a single distance shows.
  for (let length = 195; length < 205; length += 1) {
    expect([find(`me@${'a'.repeat(length)}`), find(`a /${'a'.repeat(length)}`)]).toEqual([null, null])
  }
})

it.each([
  ['/un|do now', '/undo', '/undo now'],
  ['see @a|and more', '@a.ts', 'see @a.ts and more'],
])('completes %j without eating other words', (marked, completion, expected) => {
  const text = marked.replace('|', '')
  const { from, to, insert } = completeTrigger(text, findTrigger(text, marked.indexOf('|'))!, completion)
  expect(text.slice(0, from) + insert + text.slice(to)).toBe(expected)
})

it('leaves what was written since the choice, though it could be the end of the chosen word', () => {
  // The "s" behind the caret at 5 also ends "main.ts". Without the last argument it would be
  // swallowed and `to` would be 6.
  expect(completeTrigger('@mains', { kind: 'mention', start: 0, query: 'main' }, '@src/main.ts', true)).toMatchObject({ from: 0, to: 5 })
})

it('offers each command once, and those of a session only in one', () => {
  const theirs = { description: 'Theirs', agent: 'plan', scope: 'project' as const }
  // "ship" is served twice, and "undo" and "init" carry the names of built-in commands.
  const served = [{ name: 'ship' }, { name: 'undo', ...theirs }, { name: 'ship' }, { name: 'init', ...theirs }]
  const list = (chat: 'session' | 'draft' | 'side' | 'none') => listCommandSuggestions(served, chat, () => 'Ours')
  expect(list('none').map(({ name }) => name)).toEqual(['ship', 'undo', 'init'])
  expect(list('side').map(({ name }) => name)).toEqual(['ship'])
  expect(list('draft').filter(({ name }) => ['debug', 'compact'].includes(name))).toMatchObject([{ name: 'debug' }])
  expect(list('session').filter(({ name }) => name === 'undo')).toEqual([list('session')[1]])
  // What runs is said of it.
  expect(list('draft').find(({ name }) => name === 'undo')).toMatchObject(theirs)
  // In a session the built-in "undo" wins over the served one, with the description from the
  // callback; "init" keeps the served agent.
  expect(list('session')[1]).toEqual({ id: 'morvalen:undo', name: 'undo', source: 'morvalen', description: 'Ours', isBuiltIn: true })
  expect(list('session')[0]).toMatchObject({ name: 'init', agent: 'plan' })
})

it('ranks paths by the longest word, folders first among equals', () => {
  const hits = (...paths: string[]) => paths.map((path) => ({ name: path, path, relativePath: path }))
  const ranked = (query: string) =>
    rankMentionSearchResults(hits('src/jobs/run.ts', 'jobs.md', 'src/main.ts'), hits('jobs'), query).map(({ path }) => path)
  expect(ranked('jobs')).toEqual(['jobs', 'jobs.md', 'src/jobs/run.ts'])
  // Both words must occur, whatever their case, so "src/main.ts" drops out; "jobs", the longer
  // one, does the ranking.
  expect(ranked('SRC jobs')).toEqual(['src/jobs/run.ts'])
  const deep = hits('.gitignore', 'titles/a.ts', 'test/tide.test.ts')
  // A file name that begins with the query beats one that contains it, and a match in the folder
  // alone comes last.
  expect(rankMentionSearchResults(deep, [], 'ti').map(({ path }) => path)).toEqual(['test/tide.test.ts', '.gitignore', 'titles/a.ts'])
  // A Mac keeps Korean syllables in pieces.
  const korean = hits('\u1112\u1161\u11ab/a.txt')
  // One word goes straight to the ranking, two pass the filter for all words first, so both ways
  // must fold the pieces into the same syllable.
  for (const query of ['\ud55c', '\ud55c a']) expect(rankMentionSearchResults(korean, [], query)).toHaveLength(1)
})
