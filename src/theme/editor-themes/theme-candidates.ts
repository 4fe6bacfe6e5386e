/*
 * Offers themes for the user to choose from, out of a single file or out of a package fetched from
 * the theme catalogue. Both ways go through readCandidate, which imports the text and also expands
 * the result for display. A single file passes its import error on to the caller, while in a
 * package a file that fails becomes an invalid entry beside the others.
 */
import { themeCatalogAnswer, type ThemeCatalogAnswer, type ThemeExtension, type ThemeFile, themePackageAnswer } from '../../contract/themes'
import { runtimeFetch } from '../../runtime/request'
import { expandTheme } from '../expand-theme'
import type { ExpandedTheme, ThemeDefinition } from '../theme-definition'
import { type ImportedTheme, importVsCodeTheme } from './import-vscode-theme'

/** A theme that the user may keep, or a file that can't become one. */
export type ThemeCandidate = { key: string; name: string } & (ReadyTheme | { status: 'invalid' })
export type ReadyTheme = Pick<ImportedTheme, 'isMended' | 'leftOut'> & {
  status: 'ready'
  /** What is saved. */
  definition: ThemeDefinition
  /** What is shown. */
  theme: ExpandedTheme
}

/** Fails with the ThemeImportError of a file that is no theme. */
export function readCandidate(text: string, fileName: string): ThemeCandidate & ReadyTheme {
  const { theme: definition, ...notes } = importVsCodeTheme(text, fileName)
  return { status: 'ready', key: fileName, name: definition.metadata.name, definition, theme: expandTheme(definition), ...notes }
}

export async function searchThemeCatalog(query: string, signal: AbortSignal): Promise<ThemeCatalogAnswer> {
  const response = await runtimeFetch('/api/config/themes/catalog/search', { query: { q: query }, signal })
  // A failed answer throws before its body is read, and a body of another shape fails in the
  // parse.
  if (!response.ok) throw new Error('catalog')
  return themeCatalogAnswer.parse(await response.json())
}

export async function requestThemeCatalogPackage(extension: ThemeExtension, signal: AbortSignal): Promise<ThemeCandidate[]> {
  const response = await runtimeFetch('/api/config/themes/catalog/package', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(extension),
    signal,
  })
  if (!response.ok) throw new Error('catalog')
  const { items } = themePackageAnswer.parse(await response.json())
  // The position keeps keys apart when a path occurs twice, as in "0:a.json" and "1:a.json".
  return items.map((file, position) => readPackagedTheme(file, `${position}:${file.path}`, extension.namespace))
}

function readPackagedTheme({ name, path, text, error }: ThemeFile, key: string, author: string): ThemeCandidate {
  try {
    // A file the server has already marked with an error is not read at all.
    if (error) return { status: 'invalid', key, name }
    const candidate = readCandidate(text, path)
    const { definition } = candidate
    // The package's name and namespace replace what the theme file says of itself, in the saved
    // definition as well as in the entry.
    return { ...candidate, key, name, definition: { ...definition, metadata: { ...definition.metadata, name, author } } }
  } catch {
    return { status: 'invalid', key, name }
  }
}

/** The server keeps one theme of a name, author and variant. */
export function isSameTheme(
  { metadata: one }: Pick<ThemeDefinition, 'metadata'>,
  { metadata: other }: Pick<ThemeDefinition, 'metadata'>,
): boolean {
  // A missing author and an empty one count as the same.
  return one.name === other.name && (one.author ?? '') === (other.author ?? '') && one.variant === other.variant
}
