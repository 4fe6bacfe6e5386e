/*
 * Turns a sent payload back into the draft from which it can be attached again. One function picks
 * the fields by kind, and the exported one lays them over defaults, so that a kind names only what
 * it has. Null from the first goes straight through to the caller.
 */
import { definedOnly } from '../../lib/defined-only'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { ContextPayload } from './context-payload'

// A comment waits in the composer as a draft, goes out as a payload, and becomes a draft again when its prompt is taken back.

export type Draft = Omit<InlineCommentDraft, 'id'>

/** Null for what can't be attached again, such as issues of extensions. */
export function contextDraftFromPayload(payload: ContextPayload): Draft | null {
  const fields = convertPayload(payload)
  return fields && { startLine: 0, endLine: 0, language: '', text: '', ...definedOnly(fields) }
}

function convertPayload(payload: ContextPayload): (Pick<Draft, 'source' | 'fileLabel' | 'code'> & Partial<Draft>) | null {
  switch (payload.kind) {
    case 'code-comment': {
      // The draft's `source` is already in the payload, so `kind` goes. The two flags tell of one
      // sending and don't belong to the draft.
      const { kind: _kind, isOutdated: _isOutdated, isInOtherCheckout: _isInOtherCheckout, ...fields } = payload
      return fields
    }
    case 'terminal': {
      const { terminalLabel, startLine, endLine, output, terminalId } = payload
      // A terminal payload has no comment of its own, so `text` is left to the default.
      return { source: 'terminal', fileLabel: terminalLabel, startLine, endLine, code: output, terminalId }
    }
    case 'browser-annotation':
      return {
        source: 'preview-annotation',
        fileLabel: payload.pageUrl,
        code: payload.prompt,
        text: payload.text,
        picture: payload.picture,
      }
    case 'pr-comment':
      return { source: 'pr-comment', fileLabel: payload.label, code: payload.body, text: payload.text, provider: payload.provider }
    case 'pr-check':
      return { source: 'pr-check', fileLabel: payload.label, code: payload.output, text: payload.text, provider: payload.provider }
    case 'file-quote': {
      const { fileLabel, startLine, endLine, quote, text } = payload
      return { source: 'file-quote', fileLabel, startLine, endLine, code: quote, text }
    }
    case 'chat-quote':
      return { source: 'chat-quote', fileLabel: payload.messageId ?? '', code: payload.quote, text: payload.text, anchor: payload.anchor }
    case 'repository-issue':
    case 'change-request': {
      const { reference, title, provider } = payload
      // Without a reference there is nothing to attach the item from, whatever its title and
      // number say.
      return reference ? { source: 'reference', fileLabel: title, code: '', provider, reference } : null
    }
    case 'linear-issue':
    case 'guest-issue':
    case 'guest-pr': {
      const { reference, title } = payload
      return reference ? { source: 'reference', fileLabel: title, code: '', reference } : null
    }
    default:
      return null
  }
}
