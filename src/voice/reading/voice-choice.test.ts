/*
 * Checks the two steps that lead to a voice: telling the language of an answer, then picking a
 * voice for it from a list. The language may be null, and the user's own tags influence both
 * steps.
 */
import { expect, it } from 'vitest'
import { chooseVoice, detectLanguage } from './voice-choice'

// Common words count by their letters: "Die Tests laufen." has "die" and "laufen", nine letters,
// and five are enough. Names, codes and lists of tags must not add up to a language.
it.each([
  ['I fixed the parser, and all tests pass now.', 'en'],
  ['Die Tests laufen jetzt, der Parser ist repariert.', 'de'],
  ['Les tests passent et le parseur est corrigé.', 'fr'],
  ['テストは全部通りました。', 'ja'],
  ['所有测试都通过了。main.ts 已修复。', 'zh'],
  ['Усі тести проходять, і все працює.', 'uk'],
  ['Я виправив помилку в парсері, і тепер усі тести проходять успішно.', 'uk'],
  ['Fixed in server.ts.', 'en'],
  ['Works as expected.', 'en'],
  ['Pass a flag, e.g. verbose.', 'en'],
  ['Renamed. No errors.', 'en'],
  ['Created a new branch.', 'en'],
  ['No hay errores.', 'es'],
  ['Ho corretto il file in server.ts.', 'it'],
  ['Die Tests laufen.', 'de'],
  ['Les tests passent.', 'fr'],
  ['Committed as `3e5a91c`.', 'en'],
  ['Build 3e5a91c: e2e4 o1.', null],
  ['Added MIT license.', 'en'],
  ['MIT license', null],
  ['Languages: de, en, es, fr.', null],
  ['Deploys to Los Angeles, with `para.una.las`.', 'en'],
  ['La Jolla, El Capitan, Rio de Janeiro', null],
  ['parser.ts', null],
])('tells the language of %j', (text, language) => {
  expect(detectLanguage(text, ['en-US'])).toBe(language)
})

it('knows the languages of the user by a single word', () => {
  // "alle" has four letters, one too few unless German is among the user's languages.
  const answer = 'Tests: alle.'
  expect([detectLanguage(answer, ['en-US']), detectLanguage(answer, ['de-AT'])]).toEqual([null, 'de'])
})

const voices = [
  { name: 'Anna', locale: 'de-DE' },
  { name: 'Daniel', locale: 'en-GB' },
  { name: 'Samantha', locale: 'en-US' },
]

it.each([
  ['Samantha', 'en', 'Samantha'],
  ['Samantha', 'de', 'Anna'],
  ['Samantha', null, 'Samantha'],
  ['Samantha', 'fr', 'Samantha'],
  ['', 'en', 'Samantha'],
  ['', null, undefined],
])('with the voice "%s" chosen, a text in "%s" is read by %s', (wanted, language, expected) => {
  // "en-us" finds Samantha although Daniel comes first, as tags are compared without regard to
  // case.
  expect(chooseVoice(voices, wanted, language, ['de', 'en-us'])?.name).toBe(expected)
})

// As espeak-ng lists them.
const systemVoices = ['af', 'cmn', 'en-029', 'en-gb', 'en-us', 'fr-be', 'fr-fr', 'nb', 'pt', 'pt-br', 'yue'].map((name) => ({
  name,
  locale: name,
}))

it.each([
  ['zh', 'de-DE', 'cmn'],
  ['zh', 'zh-HK', 'yue'],
  ['no', 'no', 'nb'],
  ['en', 'de-DE', 'en-us'],
  ['en', 'en-GB', 'en-gb'],
  ['fr', 'de-DE', 'fr-fr'],
  ['pt', 'pt-BR', 'pt-br'],
  ['pt', 'pt-PT', 'pt'],
  ['ja', 'ja-JP', undefined],
])('finds the system\'s voice for "%s" and a person with "%s"', (language, ownTag, expected) => {
  // Without an English tag of the user, "en" counts as that of the United States, so "en-029"
  // isn't taken for being first.
  expect(chooseVoice(systemVoices, '', language, [ownTag])?.name).toBe(expected)
})
