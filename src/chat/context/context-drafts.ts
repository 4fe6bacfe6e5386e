import { definedOnly } from '../../lib/defined-only'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { ContextPayload } from './context-payload'

// A comment waits in the composer as a draft, goes out as a payload, and becomes a draft again when its prompt is taken back.

type Draft = Omit<InlineCommentDraft, 'id'>
type SentDraft = Draft & { isOutdated?: boolean; isInOtherCheckout?: boolean }

export function contextPayloadFromDraft(draft: SentDraft): ContextPayload {
  return definedOnly(convertDraft(draft))
}

function convertDraft(draft: SentDraft): ContextPayload {
  const { source, fileLabel, startLine, endLine, code, language, text, provider } = draft
  switch (source) {
    case 'terminal':
      return { kind: 'terminal', terminalId: draft.terminalId ?? '', terminalLabel: fileLabel, startLine, endLine, output: code }
    case 'preview-annotation':
      return { kind: 'browser-annotation', pageUrl: fileLabel, prompt: code, text }
    case 'pr-comment':
      // Comments of others name their line already.
      return { kind: 'pr-comment', label: startLine > 0 ? `${fileLabel}:${startLine}` : fileLabel, body: code, text, provider }
    case 'pr-check':
      return { kind: 'pr-check', label: fileLabel, output: code, text, provider }
    case 'reference': {
      const { reference } = draft
      if (reference?.kind === 'linear')
        return { kind: 'linear-issue', identifier: reference.identifier, title: reference.title, url: reference.url, reference }
      if (reference?.kind === 'guest') {
        const { isPull, providerId, id, title, url } = reference
        return { kind: isPull ? 'guest-pr' : 'guest-issue', providerId, id, title, url, reference }
      }
      const { kind: item = 'issue', number = 0, title = fileLabel, url = '' } = reference ?? {}
      return { kind: item === 'pull' ? 'change-request' : 'repository-issue', provider, number, title, url, reference }
    }
    case 'file-quote':
      return { kind: 'file-quote', fileLabel, quote: code, text, ...(startLine > 0 && endLine > 0 && { startLine, endLine }) }
    case 'chat-quote':
      return { kind: 'chat-quote', quote: code, text, messageId: fileLabel || undefined, anchor: draft.anchor }
    default: {
      const side = source === 'diff' ? draft.side : undefined
      const { isOutdated, isInOtherCheckout } = draft
      return { kind: 'code-comment', source, fileLabel, startLine, endLine, language, code, text, side, isOutdated, isInOtherCheckout }
    }
  }
}

/** Null for what can't be attached again, such as issues of extensions. */
export function contextDraftFromPayload(payload: ContextPayload): Draft | null {
  const fields = convertPayload(payload)
  return fields && { startLine: 0, endLine: 0, language: '', text: '', ...definedOnly(fields) }
}

function convertPayload(payload: ContextPayload): (Pick<Draft, 'source' | 'fileLabel' | 'code'> & Partial<Draft>) | null {
  switch (payload.kind) {
    case 'code-comment': {
      const { kind: _kind, isOutdated: _isOutdated, isInOtherCheckout: _isInOtherCheckout, ...fields } = payload
      return fields
    }
    case 'terminal': {
      const { terminalLabel, startLine, endLine, output, terminalId } = payload
      return { source: 'terminal', fileLabel: terminalLabel, startLine, endLine, code: output, terminalId }
    }
    case 'browser-annotation':
      return { source: 'preview-annotation', fileLabel: payload.pageUrl, code: payload.prompt, text: payload.text }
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
