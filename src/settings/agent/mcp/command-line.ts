/** A command as it is typed into a shell, cut into its arguments. Blanks inside quotes belong to the argument. */
export function splitCommandLine(line: string): string[] {
  const words = line.match(/(?:"(?:\\.|[^"\\])*"|'[^']*'|\\.|[^\s"'\\]|["'\\])+/g) ?? []
  return words.map((word) =>
    word.replace(/"((?:\\.|[^"\\])*)"|'([^']*)'|\\([\s"'\\])/g, (_all, double?: string, single?: string, escaped?: string) => {
      return double?.replace(/\\(["\\])/g, '$1') ?? single ?? escaped ?? ''
    }),
  )
}

/** A path with blanks in a folder's name, or in that of a program for Windows. What follows another program would hold neither. */
const pathWithBlanks = /^([.~]*\/|[a-z]:\\)\S*\s.*([\\/]|\.exe$)/i

/** An option, a second path, a blank that is written as in a shell, or one behind what can only be a program. */
const commandSigns = /\s(--?\w|@|[.~]{0,2}\/|[a-z]:\\)|\\\s|(\/\.?bin\/[^\s/]+|\.exe)\s/i

/**
 * The arguments in a field with one a line. Many write the whole command into the first line, as into a shell. A path that stands there alone
 * may have blanks in it.
 */
export function readArguments(text: string): string[] {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const [first = ''] = lines
  const isPath = pathWithBlanks.test(first) && !commandSigns.test(first)
  return lines.length === 1 && !isPath ? splitCommandLine(first) : lines
}
