import { z } from 'zod'

/** What happened, in words that name no person and hold no key. */
export const diagnosticEvent = z.object({
  /** In ms since 1970. */
  at: z.number(),
  source: z.string(),
  action: z.string(),
  detail: z.string().optional(),
  /** How often it happened in a row, from `at` on. */
  count: z.number().optional(),
})
export type DiagnosticEvent = z.output<typeof diagnosticEvent>

/** How much of a source was read. */
export const diagnosticCoverage = z.object({
  source: z.string(),
  status: z.string(),
  /** Lines that were too old, or that nobody could read. */
  omitted: z.number().optional(),
  /** Lines that may hold anything and were left out. */
  filtered: z.number().optional(),
  warnings: z.number().optional(),
  errors: z.number().optional(),
})
export type DiagnosticCoverage = z.output<typeof diagnosticCoverage>

/** GET /api/diagnostics/local-files: what the server remembers of its own life. */
export type LocalDiagnostics = { events: DiagnosticEvent[]; coverage: DiagnosticCoverage[] }

/** Of an address only what is the same for everybody: "/api/session/…/message". */
export function describeAddress(address: string): string {
  const [path = ''] = address.split(/[?#]/)
  return path
    .split('/')
    .map((part) => (/^[a-z][a-z.-]{0,23}$|^$/.test(part) ? part : '…'))
    .join('/')
}
