type CopiedPart = {
  type: string
  text?: string
  content?: string
  /** The part stands for a command that the user ran. */
  shellAction?: { command?: string; output?: string }
}

/** What copying a user's message copies: what their commands said, else the commands, else what they wrote. */
export function extractPartsText(parts: readonly CopiedPart[]): string {
  const texts = parts.filter(({ type }) => type === 'text')
  const collect = (read: (part: CopiedPart) => string | undefined) => texts.map((part) => read(part)?.trim()).filter(Boolean)
  return (
    collect(({ shellAction }) => shellAction?.output).join('\n\n') ||
    collect(({ shellAction }) => shellAction?.command).join('\n') ||
    collect(({ text, content }) => text || content).join('\n\n')
  )
}
