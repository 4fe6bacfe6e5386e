/** A command as it is typed into a shell, cut into its arguments. Blanks inside quotes belong to the argument. */
export function splitCommandLine(line: string): string[] {
  const words = line.match(/(?:"(?:\\.|[^"\\])*"|'[^']*'|\\.|[^\s"'\\]|["'\\])+/g) ?? []
  return words.map((word) =>
    word.replace(/"((?:\\.|[^"\\])*)"|'([^']*)'|\\([\s"'\\])/g, (_all, double?: string, single?: string, escaped?: string) => {
      return double?.replace(/\\(["\\])/g, '$1') ?? single ?? escaped ?? ''
    }),
  )
}
