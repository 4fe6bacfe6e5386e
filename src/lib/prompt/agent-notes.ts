/** Marks a text as the application's word to the agent, not the user's. */
export function wrapSystemNote(text: string): string {
  return `<system-note>\n${text.trim()}\n</system-note>`
}

/** Empty without names. */
export function skillInstructionText(names: readonly string[]): string {
  if (names.length === 0) return ''
  return `The user asks you to use these skills for the next message: ${names.join(', ')}. Load each with the skill tool before you begin.`
}
