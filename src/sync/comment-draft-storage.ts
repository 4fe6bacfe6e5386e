import { z } from 'zod'
import type { SourceControlContext } from '../contract/source-control'
import { isRecord } from '../lib/is-record'

// Comments that wait to be sent with the next prompt, in the form in which they outlive the page: as many as the browser's
// storage bears, the newest first.

export const quoteAnchor = z.object({ text: z.string(), prefix: z.string(), suffix: z.string(), start: z.number() })

const link = { title: z.string(), url: z.string() }
const origin = { author: z.string().optional(), branches: z.object({ head: z.string(), base: z.string() }).optional() }
const hostedItem = z.object({
  kind: z.enum(['issue', 'pull']),
  number: z.number(),
  ...link,
  ...origin,
  /** Where it is, and who reads it. */
  // The window's start needs no more of those schemas, which are long.
  context: z.custom<SourceControlContext>(isRecord),
  /** With all that it changes. */
  withDiff: z.boolean().optional(),
})
/** Each workspace has its own "ENG-12". */
const linearItem = z.object({ kind: z.literal('linear'), identifier: z.string(), workspaceId: z.string(), ...link })
/** Of an extension, which has written down all there is to read. */
const guestItem = z.object({
  kind: z.literal('guest'),
  isPull: z.boolean(),
  providerId: z.string(),
  id: z.string(),
  ...link,
  text: z.string(),
  ...origin,
  /** What the extension wants to find again. */
  data: z.json().optional(),
})
export type GuestItem = z.output<typeof guestItem>

/** An issue or pull request. The agent gets its text, which is read when the message goes out. */
export const linkedItem = z.discriminatedUnion('kind', [hostedItem, linearItem, guestItem])
export type HostedItem = z.output<typeof hostedItem>
export type LinearItem = z.output<typeof linearItem>
export type LinkedItem = z.output<typeof linkedItem>

const inlineCommentDraft = z.object({
  id: z.string().min(1),
  source: z.enum([
    'diff',
    'file',
    'plan',
    'terminal',
    'file-quote',
    'chat-quote',
    'preview-annotation',
    'pr-comment',
    'pr-check',
    'reference',
  ]),
  /** What was commented on: a path, a terminal's name, an address, a message's id. */
  fileLabel: z.string(),
  /** From 1; 0 where there are no lines. */
  startLine: z.number(),
  endLine: z.number(),
  /** "original": lines that the diff takes away. */
  side: z.string().optional(),
  code: z.string(),
  language: z.string(),
  text: z.string(),
  terminalId: z.string().optional(),
  provider: z.enum(['github', 'gitlab']).optional(),
  /** Of a "reference", whose `code` is empty until it is sent. */
  reference: linkedItem.optional(),
  /** Work on it was to begin with the next session. */
  isBeginning: z.boolean().optional(),
  /** The attached file that shows the commented page. */
  picture: z.string().optional(),
  /** Where the quote stands in its message. */
  anchor: quoteAnchor.optional(),
  /** The lines next to the commented ones, by which these are found again in a changed file. */
  around: z.object({ before: z.array(z.string()), after: z.array(z.string()) }).optional(),
})

export type QuoteAnchor = z.output<typeof quoteAnchor>
export type InlineCommentDraft = z.output<typeof inlineCommentDraft>

/** Drafts and times are kept by chat; see `contextDraftsKey`. */
export type StoredCommentDrafts = {
  drafts: Readonly<Record<string, readonly InlineCommentDraft[]>>
  touchedAt: Readonly<Record<string, number>>
}

export const commentDraftsVersion = 2
const keptChats = 50
const keptDrafts = 100
/** In characters; browsers give a site about five million for everything. */
const largestRecord = 1_000_000

/** A list is measured once, however often others are written. */
const sizes = new WeakMap<readonly InlineCommentDraft[], number>()

function sizeOf(drafts: readonly InlineCommentDraft[]): number {
  const size = sizes.get(drafts) ?? JSON.stringify(drafts).length
  sizes.set(drafts, size)
  return size
}

/** What is to be stored; null when not even the chat that was touched last fits. */
export function persistInlineCommentDrafts({ drafts, touchedAt }: StoredCommentDrafts): StoredCommentDrafts | null {
  const keys = Object.keys(drafts)
    .sort((one, other) => (touchedAt[other] ?? 0) - (touchedAt[one] ?? 0))
    .slice(0, keptChats)
  const newest = (list: readonly InlineCommentDraft[]) => (list.length > keptDrafts ? list.slice(-keptDrafts) : list)
  const kept: (readonly [key: string, drafts: readonly InlineCommentDraft[]])[] = []
  let size = 0
  for (const key of keys) {
    const list = newest(drafts[key]!)
    // The key stands in both tables, the second time with a time behind it.
    size += sizeOf(list) + 2 * key.length + 24
    if (size > largestRecord) break
    kept.push([key, list])
  }
  if (kept.length === 0 && keys.length > 0) return null
  return {
    drafts: Object.fromEntries(kept),
    touchedAt: Object.fromEntries(kept.map(([key]) => [key, touchedAt[key] ?? Date.now()])),
  }
}

const storedDrafts = z.object({
  drafts: z.record(z.string(), z.array(z.unknown()).catch([])),
  touchedAt: z.record(z.string(), z.unknown()).catch({}),
})

/** What is stored, as far as it can be read. */
export function migrateInlineCommentDrafts(stored: unknown, version: number): StoredCommentDrafts {
  const record = version < 2 ? undefined : storedDrafts.safeParse(stored).data
  const chats = Object.entries(record?.drafts ?? {}).flatMap(([key, list]) => {
    const drafts = list.flatMap((draft) => readDraft(draft) ?? [])
    return drafts.length > 0 ? [[key, drafts] as const] : []
  })
  const times = chats.flatMap(([key]) => {
    const time = record?.touchedAt[key]
    return typeof time === 'number' ? [[key, time] as const] : []
  })
  return { drafts: Object.fromEntries(chats), touchedAt: Object.fromEntries(times) }
}

function readDraft(stored: unknown): InlineCommentDraft | null {
  const draft = inlineCommentDraft.safeParse(stored).data
  if (!draft) return null
  // The terminal's id once stood where others have their language.
  const isOld = draft.source === 'terminal' && draft.terminalId === undefined
  return isOld ? { ...draft, terminalId: draft.language, language: '' } : draft
}
