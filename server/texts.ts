import { serverTexts } from '../src/contract/server-texts'
import { fillIn, type ServerText, writeServerText } from '../src/contract/write-server-text'
import type { Locale } from '../src/lib/locales'

type Texts = Partial<typeof serverTexts>

const languages = new Map<Locale, Promise<Texts>>()

/** For somebody who reads it outside of a window, which would translate by itself. Whatever is missing is English. */
export async function writeIn(locale: Locale, text: ServerText): Promise<string> {
  const texts = await loadTexts(locale)
  return writeServerText(text, { locale, translate: (key, values) => fillIn(texts[key] ?? serverTexts[key], values) })
}

function loadTexts(locale: Locale): Promise<Texts> {
  const known = languages.get(locale)
  if (known) return known
  if (locale === 'en') return Promise.resolve({})
  const loading = import(`../src/i18n/${locale}/server.json`).then(
    (file: { default: Texts }) => file.default,
    () => ({}),
  )
  languages.set(locale, loading)
  return loading
}
