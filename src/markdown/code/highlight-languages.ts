import type { HighlighterCore, LanguageRegistration } from 'shiki/core'
import { bundledLanguages } from 'shiki/langs'

/** The name to highlight with, its grammar loaded. Whatever nobody knows, or can't be loaded, is plain text. */
export async function resolveHighlightLanguage(highlighter: HighlighterCore, name: string): Promise<string> {
  // The colours of a terminal need no grammar.
  if (name === 'ansi') return name
  if (highlighter.getLoadedLanguages().includes(name)) return name
  try {
    const grammars = await loadGrammars(name)
    if (!grammars) return 'text'
    await highlighter.loadLanguage(...grammars.map(withoutTemplateCalls))
    return name
  } catch {
    return 'text'
  }
}

/** The grammar of a language and of those it embeds, each in a file of its own. Null when nobody knows the language. */
export function loadGrammars(name: string): Promise<LanguageRegistration[]> | null {
  // Names come from outside: "constructor" is no language.
  if (!Object.hasOwn(bundledLanguages, name)) return null
  return bundledLanguages[name as keyof typeof bundledLanguages]().then((module) => module.default)
}

/** In some lines a rule of TypeScript and its relatives never ends looking for a template literal, so it goes. */
function withoutTemplateCalls(grammar: LanguageRegistration): LanguageRegistration {
  // The type promises one, but every fifth grammar has none.
  const repository = grammar.repository as LanguageRegistration['repository'] | undefined
  const rule = repository?.['template-call']
  if (!rule?.patterns?.length) return grammar
  return { ...grammar, repository: Object.assign({}, repository, { 'template-call': { ...rule, patterns: [] } }) }
}
