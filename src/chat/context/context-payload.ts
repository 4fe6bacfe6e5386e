import { z } from 'zod'
import { isRecord } from '../../lib/is-record'
import { linkedItem, quoteAnchor } from '../../sync/comment-draft-storage'

// What the user attaches to a prompt travels twice: as text, which the agent reads, and as a record in the metadata, from which
// chips, cards and drafts are made again.

const text = z.string()
const line = z.number().int()
const provider = z.enum(['github', 'gitlab']).optional().catch(undefined)
const link = { title: text, url: text }
/** From which it is attached once more when its prompt is taken back. */
const reference = linkedItem.optional().catch(undefined)
const guestItem = { providerId: text, id: text, ...link, reference }

/** In all of them `text` is the user's own comment. */
const contextPayload = z.lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('code-comment'),
      source: z.enum(['diff', 'file', 'plan']),
      fileLabel: text,
      startLine: line,
      endLine: line,
      language: text,
      code: text,
      text,
      side: text.optional(),
      /** When it was sent, the file didn't have these lines any more. */
      isOutdated: z.boolean().optional(),
      /** The prompt went to another checkout of the same repository, which didn't have these lines. */
      isInOtherCheckout: z.boolean().optional(),
    }),
    z.object({ kind: z.literal('terminal'), terminalId: text, terminalLabel: text, startLine: line, endLine: line, output: text }),
    z.object({ kind: z.literal('browser-annotation'), pageUrl: text, prompt: text, text, picture: text.optional() }),
    z.object({ kind: z.literal('pr-comment'), label: text, body: text, text, provider }),
    z.object({ kind: z.literal('pr-check'), label: text, output: text, text, provider }),
    z.object({ kind: z.literal('file-quote'), fileLabel: text, quote: text, text, startLine: line.optional(), endLine: line.optional() }),
    z.object({ kind: z.literal('chat-quote'), quote: text, text, messageId: text.optional(), anchor: quoteAnchor.optional() }),
    z.object({ kind: z.literal('repository-issue'), provider, number: z.number(), ...link, reference }),
    z.object({ kind: z.literal('change-request'), provider, number: z.number(), ...link, reference }),
    z.object({ kind: z.literal('linear-issue'), identifier: text, ...link, reference }),
    z.object({ kind: z.literal('guest-issue'), ...guestItem }),
    z.object({ kind: z.literal('guest-pr'), ...guestItem }),
  ]),
)

export type ContextPayload = z.output<typeof contextPayload>
/** A linked issue or change request. */
export type ReferencePayload = Extract<ContextPayload, { url: string }>
/** A piece of something, most often with a comment on it. */
export type ExcerptPayload = Exclude<ContextPayload, ReferencePayload>

/** What goes to the agent beside a prompt's own words. */
export type ContextEntry =
  | { kind: 'context'; text: string; metadata: { morvalenContext: ContextPayload } }
  | { kind: 'synthetic' | 'instruction'; text: string }

export function isReferencePayload(payload: ContextPayload): payload is ReferencePayload {
  return 'url' in payload
}

/** How OpenCode's own clients mark a comment on a file. */
const inlineCommentRecord = z.object({
  path: text,
  selection: z.object({ startLine: line, endLine: line }).optional(),
  preview: text.optional(),
  comment: text,
  origin: text.optional(),
})

/** Metadata is never changed, so a payload is read once and keeps its identity. */
const payloads = new WeakMap<object, ContextPayload | null>()

/** Of a text part, or of anything else with metadata that has no `type`. */
export function readContextPayload(part: { type?: string; metadata?: unknown; text?: string }): ContextPayload | null {
  const { type = 'text', metadata } = part
  if (type !== 'text' || !isRecord(metadata)) return null
  let payload = payloads.get(metadata)
  if (payload === undefined) {
    payload = contextPayload.safeParse(metadata.morvalenContext).data ?? readInlineComment(metadata.opencodeComment)
    payloads.set(metadata, payload)
  }
  return payload
}

function readInlineComment(entry: unknown): ContextPayload | null {
  const record = inlineCommentRecord.safeParse(entry).data
  if (!record) return null
  const { path: fileLabel, selection, preview = '', comment, origin } = record
  if (!selection) return { kind: 'file-quote', fileLabel, quote: preview, text: comment }
  const source = origin === 'review' ? 'diff' : 'file'
  return { kind: 'code-comment', source, fileLabel, ...selection, language: '', code: preview, text: comment }
}
