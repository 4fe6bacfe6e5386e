/*
 * Turns a draft held by the composer into the payload that describes it. The draft's source picks
 * the payload's kind, and general fields such as fileLabel and code take on a different meaning in
 * each: a page address, a terminal's name, a quote or a check's output. The result passes through
 * definedOnly before it is handed out.
 */
import { definedOnly } from '../../lib/defined-only'
import type { Draft } from './context-drafts'
import type { ContextPayload } from './context-payload'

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
      return { kind: 'browser-annotation', pageUrl: fileLabel, prompt: code, text, picture: draft.picture }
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
      // A draft without a reference still converts: the kind falls back to 'issue', the number to
      // 0 and the title to the file label, which gives a 'repository-issue'.
      const { kind: item = 'issue', number = 0, title = fileLabel, url = '' } = reference ?? {}
      return { kind: item === 'pull' ? 'change-request' : 'repository-issue', provider, number, title, url, reference }
    }
    case 'file-quote':
      // Lines count from 1, so a range with a 0 in it adds neither key.
      return { kind: 'file-quote', fileLabel, quote: code, text, ...(startLine > 0 && endLine > 0 && { startLine, endLine }) }
    case 'chat-quote':
      // For this source the file label carries the id of the quoted message.
      return { kind: 'chat-quote', quote: code, text, messageId: fileLabel || undefined, anchor: draft.anchor }
    // Every source not named above ends here, 'diff' among them, and only that one keeps its side.
    default: {
      const side = source === 'diff' ? draft.side : undefined
      const { isOutdated, isInOtherCheckout } = draft
      return { kind: 'code-comment', source, fileLabel, startLine, endLine, language, code, text, side, isOutdated, isInOtherCheckout }
    }
  }
}
