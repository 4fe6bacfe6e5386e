/*
 * Checks how the palette matches words, first by the score of a single text and then by the order
 * of whole sections. The section tests run on small made-up lists, built by a helper that turns
 * titles and details into entries, and compare only section ids and titles.
 */
import { expect, test } from 'vitest'
import { scoreWords } from './match-words'
import { searchSections, type PaletteEntry, type PaletteSection } from './palette-sections'

// The score follows from the joined words: "new session" begins with "new s", which gives 1, but
// not with "ne se", which gives 2 as both parts still begin a word. An empty query has no words to
// fail, and any text begins with nothing, hence 1.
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

/**
 * "reformed" and "platform" hold "form" only inside a word. They are there to show that commands
 * and projects aren't found that way.
 */
const joined = [
  section('commands', [['Show reformed rows'], ['Check the form']]),
  section('sessions', [['Kontaktformular reparieren', 'harbor-api'], ['請求書の表を修正する'], ['Form letters']]),
  section('projects', [['platform']]),
]

// The detail counts only from the beginning of a word: "harb" finds "harbor-api", "arbor" doesn't.
// One or two letters of an alphabet must begin a word in the title too, so "ar" misses
// "reparieren" while "re" finds it. "修正" is as short, but may stand anywhere.
test.each([
  ['form', { commands: ['Check the form'], sessions: ['Form letters', 'Kontaktformular reparieren'] }],
  ['formular harb', { sessions: ['Kontaktformular reparieren'] }],
  ['formular arbor', {}],
  ['formular re', { sessions: ['Kontaktformular reparieren'] }],
  ['formular ar', {}],
  ['修正', { sessions: ['請求書の表を修正する'] }],
])('%j finds sessions by a part of a word, too, behind all else', (query, expected) => {
  const found = searchSections(joined, query).map(({ id, entries }) => [id, entries.map(({ title }) => title)])
  // As an object, the result is compared without regard to the order of sections; the order of
  // titles within each still counts.
  expect(Object.fromEntries(found)).toEqual(expected)
})

// "Settings" is the whole query and goes before "Open settings". For "harbor" the projects lead,
// since a title begins with it, while the sessions match only by their detail.
test.each([
  ['settings', { commands: ['Settings', 'Open settings'], sessions: ['Old settings page'] }],
  ['harbor', { projects: ['harbor-api', 'sundial'], sessions: ['Old settings page', 'Retry uploads'] }],
  ['retry harbor', { sessions: ['Retry uploads'] }],
  ['nothing like it', {}],
])('%j finds the best first', (query, expected) => {
  const found = searchSections(sections, query).map(({ id, entries }) => [id, entries.map(({ title }) => title)])
  // Compared as a list of pairs, so here the order of the sections counts as well.
  expect(found).toEqual(Object.entries(expected))
})
