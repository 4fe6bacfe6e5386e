export function withPlainLineEnds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

/** Fields of a browser know plain line ends only: with those of the present text nothing else changes than what was typed. */
export function withLineEndsOf(present: string | null, text: string): string {
  return present?.includes('\r\n') ? withPlainLineEnds(text).replaceAll('\n', '\r\n') : text
}
