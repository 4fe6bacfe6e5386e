export function withPlainLineEnds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}
