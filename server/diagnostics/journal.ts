import type { DiagnosticCoverage, DiagnosticEvent, LocalDiagnostics } from '../../src/contract/diagnostics'
import { coverPrivate } from '../../src/lib/cover-private'
import type { Log } from '../log'

const kept = 300

/** Passes everything on to the log, and remembers the latest for reports about a fault. */
export class Journal implements Log {
  #events: DiagnosticEvent[] = []
  #omitted = 0
  /** Lines of the agent hold whatever it works on. */
  #agentLines = 0

  constructor(private readonly log: Log) {}

  info(room: string, message: string): void {
    this.log.info(room, message)
    this.note(room, message)
  }

  warn(room: string, message: string, error?: unknown): void {
    this.log.warn(room, message, error)
    if (room === 'agent') this.#agentLines += 1
    else this.note(room, message, describe(error))
  }

  note(room: string, action: string, detail?: string): void {
    const source = `server/${room}`
    const last = this.#events.at(-1)
    if (last && last.source === source && last.action === action && last.detail === detail) {
      last.count = (last.count ?? 1) + 1
      return
    }
    this.#events.push({ at: Date.now(), source, action, ...(detail && { detail }) })
    if (this.#events.length <= kept) return
    this.#events.shift()
    this.#omitted += 1
  }

  read(): LocalDiagnostics {
    const events = this.#events.map(({ action, detail, ...event }) => {
      // Devices and passkeys are named after their owners.
      const nameless = event.source === 'server/access' ? action.replace(/"(?:[^"\\]|\\.)*"/g, '"••••"') : action
      return { ...event, action: coverPrivate(nameless), ...(detail && { detail: coverPrivate(detail) }) }
    })
    const coverage: DiagnosticCoverage[] = [{ source: 'Server journal', status: 'read', omitted: this.#omitted }]
    if (this.#agentLines > 0) {
      coverage.push({ source: 'OpenCode output', status: 'counted', filtered: this.#agentLines, warnings: this.#agentLines })
    }
    return { events, coverage }
  }
}

/** With the causes, and the place where the first of them was thrown. */
function describe(error: unknown): string | undefined {
  if (error === undefined) return undefined
  if (!(error instanceof Error)) return String(error).slice(0, 300)
  const code = 'code' in error && typeof error.code === 'string' ? ` ${error.code}` : ''
  const place = /([\w.-]+\.[jt]s:\d+:\d+)/.exec(error.stack ?? '')?.[1]
  const cause = error.cause === undefined ? '' : `, because ${describe(error.cause)}`
  return `${error.name}${code}: ${error.message.slice(0, 300)}${place ? ` (${place})` : ''}${cause}`
}
