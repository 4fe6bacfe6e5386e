export type ThemeImportReason =
  | 'unsupported'
  | 'conflict'
  | 'size'
  | 'save'
  | 'connection'
  /** The file is no theme. */
  | 'invalid'
  /** The file refers to another one. */
  | 'include'
  /** The file names no background. */
  | 'background'

/** Where in the file something is wrong. Screens show the text `settings.themeImport.problem.<kind>`. */
export type ThemeProblem = {
  kind: 'syntax' | 'comma' | 'colon' | 'end' | 'text' | 'form' | 'color'
  line: number
  /** The entry, where it has a name. */
  name?: string
}

/** Screens show the text `settings.themeImport.error.<code>`. */
export class ThemeImportError extends Error {
  constructor(
    readonly code: ThemeImportReason,
    readonly problem?: ThemeProblem,
  ) {
    super(code)
    this.name = 'ThemeImportError'
  }
}
