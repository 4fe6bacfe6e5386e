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

/** Screens show the text `settings.themeImport.error.<code>`. */
export class ThemeImportError extends Error {
  constructor(readonly code: ThemeImportReason) {
    super(code)
    this.name = 'ThemeImportError'
  }
}
