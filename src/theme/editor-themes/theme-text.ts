import { findNodeAtLocation, type JSONPath, type Node, parseTree, getNodeValue, type ParseError, printParseErrorCode } from 'jsonc-parser'
import { ThemeImportError, type ThemeProblem } from '../theme-import-error'

/** A JSON text, with comments and trailing commas, that knows on which line each of its entries stands. */
export type ThemeText = { value: unknown; lineOf(path: JSONPath): number }

const problems: Partial<Record<ReturnType<typeof printParseErrorCode>, ThemeProblem['kind']>> = {
  CommaExpected: 'comma',
  ColonExpected: 'colon',
  CloseBraceExpected: 'end',
  CloseBracketExpected: 'end',
  UnexpectedEndOfString: 'text',
  UnexpectedEndOfComment: 'text',
}

/** Fails with "invalid" and the place of the first mistake. */
export function readThemeText(written: string): ThemeText {
  const text = written.replace(/^\uFEFF/, '')
  const lineAt = (offset: number) => text.slice(0, offset).split(/\r\n|\r|\n/).length
  const errors: ParseError[] = []
  const root: Node | undefined = parseTree(text, errors, { allowTrailingComma: true })
  const [mistake] = errors
  if (!root || mistake) {
    const kind = (mistake && problems[printParseErrorCode(mistake.error)]) ?? 'syntax'
    throw new ThemeImportError('invalid', { kind, line: lineAt(mistake?.offset ?? 0) })
  }
  return {
    value: getNodeValue(root),
    lineOf: (path) => lineAt(findNodeAtLocation(root, path)?.offset ?? root.offset),
  }
}
