import { fileExtension } from './file-kinds'
import { getLanguageForPath } from './languages'
import { pathBaseName } from './paths'

/** Prose has a line for each paragraph, which nobody reads without wrapping it. */
export function isProse(path: string): boolean {
  // The name of a letter can end with anything: "Letter to Mr. Smith". Those of programs have no spaces.
  const isLetter = getLanguageForPath(path) === null && pathBaseName(path).includes(' ')
  return isLetter || ['md', 'markdown', 'txt'].includes(fileExtension(path))
}
