import { type ServerText, writeServerText } from '../contract/write-server-text'
import { english } from './en'
import { getCurrentLocale } from './i18n-store'
import type { TranslationKey } from './translate'
import { translateNow } from './translate-now'

/** What the server says, in the language of the moment. */
export function writeServerTextNow(text: ServerText): string {
  return writeServerText(text, { locale: getCurrentLocale(), translate: translateNow })
}

/** The same where the server sends English words alone. Those that are not its own stay as they are. */
export function translateServerWords(words: string): string {
  const key = (Object.keys(english) as TranslationKey[]).find((one) => /^(server|failure)\./.test(one) && english[one] === words)
  return key ? translateNow(key) : words
}
