/** The program that a shell did not find, by what it said. Null: it was something else. */
export function findMissingProgram(output: string): string | null {
  return /(?:^|\n)(?:\S+: )?(?:line \d+: )?([^\s:]+): command not found/.exec(output)?.[1] ?? null
}
