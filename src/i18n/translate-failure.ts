import { english } from './en'
import type { TranslationKey, TranslationParams } from './translate'
import { translateNow } from './translate-now'

const area = 'failure'

/**
 * What went wrong, by the code that the server gives it; undefined where there are no words for it. `details` fill the text. The keys are not
 * written out here, as the build would take them for ones of the first screen: until the others are there, this answers nothing.
 */
export function translateFailure(code: string, details: object): string | undefined {
  const key = `${area}.${code}`
  return Object.hasOwn(english, key) ? translateNow(key as TranslationKey, details as TranslationParams) : undefined
}
