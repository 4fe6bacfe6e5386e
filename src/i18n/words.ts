import type { Translate, TranslationKey } from './translate'

/** A text of ours, or one that others have written, such as an extension's. */
export type Words = TranslationKey | { text: string }

export function readWords(words: Words, t: Translate): string {
  return typeof words === 'string' ? t(words) : words.text
}
