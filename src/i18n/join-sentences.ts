import { getCurrentLocale } from './i18n-store'

/** Whole sentences one behind the other, with a blank between them where the language has one. */
export function joinSentences(sentences: readonly (string | false | null | undefined)[]): string {
  return sentences.filter(Boolean).join(/^(?:ja|zh)/.test(getCurrentLocale()) ? '' : ' ')
}
