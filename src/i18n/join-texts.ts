import type { Dictionary } from './translate'

/** Makes one table of a language's files. */
export function joinTexts(files: Record<string, Dictionary>): Dictionary {
  return Object.assign({}, ...Object.values(files))
}
