/*
 * Turns a path into the id of its icon and the link to its symbol, going from the most specific
 * rule to the most general.
 */
import { getLanguageForPath } from '../../lib/languages'
import { invertWordLists } from '../../lib/word-lists'
import { defaultFileIcon, iconsByExtension, iconsByLanguage, iconsByName } from './file-icon-tables'

const iconOfName = invertWordLists(iconsByName)
const iconOfLanguage = invertWordLists(iconsByLanguage)
const iconOfExtension = invertWordLists(iconsByExtension)

export function getFileIconId(path: string): string {
  const name = path.replaceAll('\\', '/').split('/').at(-1)!.toLowerCase()
  const named = iconOfName.get(name)
  if (named) return named
  if (name.startsWith('.env')) return 'settings'
  // This must come before the language lookup, or `notes.excalidraw.md` would count as its last
  // ending, `md`.
  if (/\.excalidraw(\.md)?$/.test(name)) return 'excalidraw'
  const ending = /\.([^.]*)$/.exec(name)?.[1] ?? ''
  // A language without an icon in its table falls through to the ending, and that to the default.
  return iconOfLanguage.get(getLanguageForPath(path) ?? '') ?? iconOfExtension.get(ending) ?? defaultFileIcon
}

/** For a `use` element. It paints once `ensureFileIconSprite` has brought the symbols. */
export function getFileIconHref(path: string, { themeVariant }: { themeVariant: 'light' | 'dark' }): string {
  return `#${getFileIconId(path)}${themeVariant === 'light' ? '_light' : ''}`
}
