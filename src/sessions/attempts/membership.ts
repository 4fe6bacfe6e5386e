import { z } from 'zod'
import type { MultirunMetadata } from '../../contract/sessions'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'

// Several sessions that got the same prompt are attempts at one thing. Each says so in its own metadata; nothing else groups them.

const word = z.string().refine((text) => text !== '' && text === text.trim())

/** What a session says of itself. A fusion is made of what the others have come to. */
const membershipSchema = z.object({
  version: z.literal(1),
  sessionID: word,
  group: z.object({ kind: z.literal('id'), id: word }),
  groupSlug: word,
  providerID: word,
  modelID: word,
  role: z.enum(['run', 'fusion']),
  /** "g1", "g2": which of several prompts it got. */
  runGroup: z
    .string()
    .regex(/^g[1-9]\d*$/)
    .optional(),
  /** Of several attempts by the same model. */
  index: z.int().positive().optional(),
  title: z.string().trim().min(1).max(200).optional(),
  hasOwnWorktree: z.literal(true).optional(),
  promptId: word.optional(),
  autoFusion: z
    .object({
      providerID: word,
      modelID: word,
      launcherId: word,
      variant: word.optional(),
      agent: word.optional(),
    })
    .optional(),
})

export type MultiRunMembership = z.output<typeof membershipSchema> & MultirunMetadata

/** Metadata is never changed, so each record is read once. */
const memberships = new WeakMap<SessionRecord, MultiRunMembership | null>()

/** Null also for a fork, which carries the entry of the session that it was copied from. */
export function readMultiRunMembership(session: SessionRecord): MultiRunMembership | null {
  const known = memberships.get(session)
  if (known !== undefined) return known
  const entry = readMorvalenMetadata(session).multirun
  const membership = entry ? (membershipSchema.safeParse(entry).data ?? null) : null
  const own = membership?.sessionID === session.id ? membership : null
  memberships.set(session, own)
  return own
}

/** 0 for a run with one prompt. */
export function runGroupNumber(runGroup: string | undefined): number {
  return Number(runGroup?.slice(1) ?? 0)
}

/** What people see: A for the first prompt. */
export function runGroupLetter(runGroup: string | undefined): string {
  const number = Math.max(runGroupNumber(runGroup), 1)
  return number <= 26 ? String.fromCharCode(64 + number) : String(number)
}
