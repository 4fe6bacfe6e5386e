/** The name behind the leading slash, and all that follows it. */
export function splitSlashInput(text: string): { name: string; argument: string } | null {
  const [whole, name] = /^\/(\S+)\s?/.exec(text) ?? []
  return whole && name ? { name, argument: text.slice(whole.length) } : null
}
