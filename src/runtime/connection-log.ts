// What was done to reach servers, step by step: whoever can't connect copies it for somebody who can help.

type Details = Record<string, string | number | boolean | null | undefined>
export type ConnectionDebugEntry = { at: number; event: string; details: Details }

/** Enough for several attempts. */
const mostEntries = 200
const entries: ConnectionDebugEntry[] = []

/** Never a token, a password or the secret of a link. */
export function recordConnectionDebug(event: string, details: Details = {}): void {
  entries.push({ at: Date.now(), event, details })
  if (entries.length > mostEntries) entries.shift()
}

/** A line for each entry, the newest last. */
export function describeConnectionLog(): string {
  return entries
    .map(({ at, event, details }) => {
      const told = Object.entries(details).flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`))
      return [new Date(at).toISOString(), event, ...told].join(' ')
    })
    .join('\n')
}
