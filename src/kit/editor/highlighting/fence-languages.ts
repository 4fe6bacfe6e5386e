import { type Language, LanguageDescription } from '@codemirror/language'

/** Words that the catalogue knows under another name. */
const catalogueNames = new Map(
  Object.entries({
    shell: ['bash', 'sh', 'zsh', 'shellsession', 'console'],
    json: ['jsonc', 'json5'],
    html: ['heex', 'eex', 'leex'],
    python: ['py'],
    markdown: ['md', 'mdown', 'mkd'],
  }).flatMap(([name, words]) => words.map((word) => [word, name] as const)),
)

/** The catalogue would take these for TeX. */
const plainWords = new Set(['', 'text', 'plaintext'])

/** Null while it is fetched, and where there is none. */
const languages = new Map<string, Language | null>()
const listeners = new Set<() => void>()

/** The language of a fence's word, once it is there: the first question fetches it. */
export function fenceLanguageForName(name: string): Language | null {
  const word = name.trim().toLowerCase()
  if (plainWords.has(word)) return null
  if (!languages.has(word)) {
    languages.set(word, null)
    // Without a network the code only stays without colours.
    loadLanguage(word).catch(() => {})
  }
  return languages.get(word) ?? null
}

async function loadLanguage(word: string): Promise<void> {
  const { languages: catalogue } = await import('@codemirror/language-data')
  const support = await LanguageDescription.matchLanguageName(catalogue, catalogueNames.get(word) ?? word, true)?.load()
  if (!support) return
  languages.set(word, support.language)
  listeners.forEach((listener) => listener())
}

export function onFenceLanguageLoaded(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
