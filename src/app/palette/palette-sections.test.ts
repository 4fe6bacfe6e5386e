import { expect, test } from 'vitest'
import { scoreWords } from './match-words'
import { searchSections, type PaletteEntry, type PaletteSection } from './palette-sections'

test.each([
  ['New session', 'new session', 0],
  ['New session', 'ne se', 2],
  ['New session', 'new s', 1],
  ['New session', 'session new', 2],
  ['New session', 'ession', null],
  ['New session', 'new sex', null],
  ['Retry failed uploads', '  UPLOADS, retry ', 2],
  ['src/upload-queue.ts', 'queue', 2],
  ['Überschrift ändern', 'uber and', 2],
  ['नई सेशन सूची', 'सेशन', 2],
  ['हम नया दरवाज़ा बनाते हैं', 'हिन्दी', null],
  ['إعدادات التطبيق', 'إعدادات', 1],
  ['Anything', '', 1],
])('%j for %j: %j', (text, query, score) => {
  expect(scoreWords(text, query)).toBe(score)
})

function section(id: PaletteSection['id'], entries: [title: string, detail?: string][]): PaletteSection {
  const describe = ([title, detail]: [string, string?]): PaletteEntry => ({ value: title, title, detail, icon: null, run: () => {} })
  return { id, entries: entries.map(describe) }
}

const sections = [
  section('commands', [['Toggle sidebar'], ['Open settings'], ['Settings'], ['Restart OpenCode']]),
  section('sessions', [
    ['Old settings page', 'harbor-api'],
    ['Retry uploads', 'harbor-api'],
  ]),
  section('projects', [
    ['harbor-api', '~/code/harbor-api'],
    ['sundial', '~/harbor'],
  ]),
]

test.each([
  ['settings', { commands: ['Settings', 'Open settings'], sessions: ['Old settings page'] }],
  ['harbor', { projects: ['harbor-api', 'sundial'], sessions: ['Old settings page', 'Retry uploads'] }],
  ['retry harbor', { sessions: ['Retry uploads'] }],
  ['nothing like it', {}],
])('%j finds the best first', (query, expected) => {
  const found = searchSections(sections, query).map(({ id, entries }) => [id, entries.map(({ title }) => title)])
  expect(found).toEqual(Object.entries(expected))
})
