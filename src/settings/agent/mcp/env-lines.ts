import type { KeyValueEntry } from '../../../config/catalogues/mcp-servers'

/** The KEY=VALUE lines of a .env file. */
export function readEnvLines(text: string): KeyValueEntry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const [, key = '', value = ''] = /^\s*(?:export\s+)?([^#=\s][^=]*)=(.*)$/.exec(line) ?? []
    const trimmed = value.trim()
    const quoted = /^(["'])(.*)\1$/.exec(trimmed)?.[2]
    return key.trim() ? [{ key: key.trim(), value: quoted ?? trimmed }] : []
  })
}

/** A known key gets the new value in its place. */
export function mergeEntries(entries: readonly KeyValueEntry[], added: readonly KeyValueEntry[]): KeyValueEntry[] {
  const merged = [...entries]
  for (const entry of added) {
    const index = merged.findIndex(({ key }) => key === entry.key)
    if (index < 0) merged.push(entry)
    else merged[index] = entry
  }
  return merged
}
