// An English answer in a German voice can't be understood: the voice follows the language of the text.

const scripts: [language: string, characters: RegExp][] = [
  ['ja', /[\p{Script=Hiragana}\p{Script=Katakana}]/u], ['zh', /\p{Script=Han}/u], ['ko', /\p{Script=Hangul}/u], ['he', /\p{Script=Hebrew}/u],
  ['ar', /\p{Script=Arabic}/u], ['el', /\p{Script=Greek}/u], ['uk', /[іїєґ]/i], ['ru', /\p{Script=Cyrillic}/u],
]

/**
 * Of languages that come out even the first one wins: short English answers have little but words that others share. Words of others
 * that are as usual in English answers, such as "as" and "per", don't count.
 */
const commonWords: Record<string, string> = {
  en: 'the and is of to that it for with are this was now not you a i in on no all do can by from have works your',
  de: 'der die das und ist nicht mit ein eine auf für ich werden jetzt sind in alle keine habe',
  fr: 'le la les et est de des une dans pour que pas avec sur maintenant on il a',
  es: 'el la los y es de una en para que no con las por ahora hay he a',
  pt: 'o a os e é de uma em para que não com por agora um foi há tudo',
  it: 'il la i e è di una in che con gli sono ora un ho tutti a',
  nl: 'de het in en is van een niet met voor op dat zijn nu ook deze ik alle geen',
  pl: 'i w jest nie na z do to się że są dla jak teraz oraz a',
  tr: 've bir bu için ile de da olarak değil şimdi olan daha çok gibi yok',
}

const sampleLength = 2_000

/** The primary part of a language tag; null when the text tells nothing. */
export function detectLanguage(text: string): string | null {
  const sample = text.slice(0, sampleLength)
  const letters = sample.match(/\p{L}/gu)?.length ?? 0
  for (const [language, characters] of scripts) {
    // Ukrainian has most of its letters in common with Russian.
    const share = language === 'uk' ? 1 / 50 : 1 / 10
    if ((sample.match(new RegExp(characters, `${characters.flags}g`))?.length ?? 0) > letters * share) return language
  }
  // "e.g." and the names of files are words of no language.
  const said = sample.toLowerCase().match(/\p{L}+(?:\.\p{L}+)*/gu) ?? []
  const counts = Object.entries(commonWords).map(([language, list]): [string, number] => {
    const words = new Set(list.split(' '))
    return [language, said.filter((word) => words.has(word)).length]
  })
  const [language, count] = counts.reduce((best, other) => (other[1] > best[1] ? other : best))
  return count > 0 ? language : null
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
  return fitting.find(({ locale }) => locale.toLowerCase() === tag.toLowerCase())
    // The first English of a list by the alphabet is that of the Caribbean.
    ?? fitting.find(({ locale }) => regionOf(locale) === regionOf(tag))
    ?? fitting[0]
    ?? voices.find(({ name }) => name === wanted)
}
