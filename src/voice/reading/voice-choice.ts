import { cleanTextForSpeech } from './speech-text'

// An English answer in a German voice can't be understood: the voice follows the language of the text.

const scripts: [language: string, characters: RegExp][] = [
  ['ja', /[\p{Script=Hiragana}\p{Script=Katakana}]/u],
  ['zh', /\p{Script=Han}/u],
  ['ko', /\p{Script=Hangul}/u],
  ['he', /\p{Script=Hebrew}/u],
  ['ar', /\p{Script=Arabic}/u],
  ['el', /\p{Script=Greek}/u],
  ['uk', /[іїєґ]/i],
  ['ru', /\p{Script=Cyrillic}/u],
]

/**
 * Words that answers are full of. Those that are as usual in English as elsewhere tell nothing, such as "in", "a" and "per". Of languages
 * that come out even the first one wins.
 */
const commonWords: Record<string, string> = {
  en:
    'the and is of to that it for with are this was now not you all can by from have works your an or new file pass errors done added ' +
    'fixed created updated removed renamed changed deleted committed merged pushed installed use',
  de:
    'der die das und ist nicht mit ein eine einen auf für ich werden wird jetzt sind alle keine habe den zu von im sie wurde fehler läuft ' +
    'laufen fertig',
  fr: 'le la les et est de des une dans pour que pas avec sur maintenant il du en sont au ce un cette été ai vous erreur fichier passent terminé',
  es: 'el la los las y de una en para que con por ahora hay he del se un está esta todo al archivo errores pasan listo',
  pt: 'o os e é de uma em para que não com por agora um foi há tudo da na ao se está ou arquivo erro passam pronto',
  it: 'il la e è di una che con gli le sono ora un ho tutti del della dei non per si da nel file errore passano fatto',
  nl: 'de het en van een niet met voor op dat zijn nu ook deze ik alle geen te wordt worden kan is of fout slagen klaar',
  pl: 'w jest nie na z to się że są dla jak teraz oraz przez czy lub od można błąd plik wszystkie gotowe',
  tr: 've bir bu için ile de da olarak değil şimdi olan daha çok gibi yok var veya tüm dosya hata tamam',
}

const sampleLength = 2_000

/** A language is sure once this many letters belong to its common words. A name or a code may look like such a word, as "La" and "de" do. */
const sureLetters = 5

/**
 * The primary part of a language tag; null when the text tells nothing. Agents write English and what the user speaks, so that a
 * single word is enough for these.
 */
export function detectLanguage(markdown: string, ownTags: readonly string[]): string | null {
  // Code is in no language.
  const sample = cleanTextForSpeech(markdown.replace(/(?<!`)`[^`\n]+`(?!`)/g, ' ')).slice(0, sampleLength)
  const letters = sample.match(/\p{L}/gu)?.length ?? 0
  for (const [language, characters] of scripts) {
    // Ukrainian has most of its letters in common with Russian.
    const share = language === 'uk' ? 1 / 50 : 1 / 10
    if ((sample.match(new RegExp(characters, `${characters.flags}g`))?.length ?? 0) > letters * share) return language
  }
  // Parts of codes and addresses are no words, nor are abbreviations, nor names within a sentence: "e.g.", "de-DE", "MIT", "Los Angeles".
  const words = sample.match(/(?<![\p{L}\d.@/_-])(?:\p{Ll}+|(?<![\p{L},] )\p{Lu}\p{Ll}*)(?![\p{L}\d@/_-]|\.\p{L})/gu) ?? []
  const said = new Set(words.map((word) => word.toLowerCase()))
  const expected = new Set(['en', ...ownTags.map(languageOf)])
  let best: string | null = null
  let most = 0
  for (const [language, list] of Object.entries(commonWords)) {
    const count = list
      .split(' ')
      .filter((word) => said.has(word))
      .join('').length
    if (count <= most || (count < sureLetters && !expected.has(language))) continue
    best = language
    most = count
  }
  return best
}

export type Voice = { name: string; locale: string }

/** What espeak-ng and some browsers call languages that have another name elsewhere. */
const otherNames: Record<string, string> = { cmn: 'zh', yue: 'zh', no: 'nb', nn: 'nb' }

/** The primary part of a tag such as "zh-CN", the same for all names of a language. */
export function languageOf(tag: string): string {
  const name = tag.split(/[-_]/)[0]!.toLowerCase()
  return otherNames[name] ?? name
}

/** Also of a tag that names none: the one where most people speak the language. */
function regionOf(tag: string): string | undefined {
  try {
    return new Intl.Locale(tag.replaceAll('_', '-')).maximize().region
  } catch {
    return undefined
  }
}

/** The one that the user wants, as long as it speaks the language. `ownTags` say which English of many is preferred. */
export function chooseVoice<Any extends Voice>(
  voices: readonly Any[],
  wanted: string,
  language: string | null,
  ownTags: readonly string[] = [],
): Any | undefined {
  const fitting = language ? voices.filter(({ locale }) => languageOf(locale) === languageOf(language)) : voices
  const chosen = fitting.find(({ name }) => name === wanted)
  if (chosen || !language) return chosen
  const tag = ownTags.find((one) => languageOf(one) === languageOf(language)) ?? language
  return (
    fitting.find(({ locale }) => locale.toLowerCase() === tag.toLowerCase()) ??
    // The first English of a list by the alphabet is that of the Caribbean.
    fitting.find(({ locale }) => regionOf(locale) === regionOf(tag)) ??
    fitting[0] ??
    voices.find(({ name }) => name === wanted)
  )
}
