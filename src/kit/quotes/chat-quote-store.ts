import { createStore } from 'zustand'
import { getRuntimeKey } from '../../runtime/endpoint'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'

export type ChatQuote = { markdownText: string; messageId?: string; anchor?: QuoteAnchor }

/** The composer that a quote may go to. */
export type ChatQuoteScope = ContextDraftTarget & { runtimeKey: string }

/** `text` is the comment that is being written. */
export type OpenChatQuote = { status: 'open'; scope: ChatQuoteScope; quote: ChatQuote; text: string; generation: number }
export type ChatQuoteState = { status: 'closed' } | OpenChatQuote

export type ChatQuoteStore = ReturnType<typeof createChatQuoteStore>

const closed: ChatQuoteState = { status: 'closed' }

function isSameScope(one: ChatQuoteScope, other: ChatQuoteScope): boolean {
  return one.runtimeKey === other.runtimeKey && one.directory === other.directory && one.sessionKey === other.sessionKey
}

/** Puts a quote into a composer, where it waits for the next prompt. */
export function addQuoteDraft(target: ContextDraftTarget, { markdownText, messageId = '', anchor }: ChatQuote, comment = ''): void {
  const place = { fileLabel: messageId, startLine: 1, endLine: 1, ...(anchor && { anchor }) }
  const { addDraft } = useContextDraftsStore.getState()
  addDraft(target, { source: 'chat-quote', ...place, code: markdownText, language: '', text: comment.trim() })
}

/** The quote that the user is commenting on. Whoever changes it names its generation, so a field of an earlier one can't. */
export function createChatQuoteStore() {
  const store = createStore<ChatQuoteState>(() => closed)
  const replace = (state: ChatQuoteState) => store.setState(state, true)
  let scope: ChatQuoteScope | null = null
  let generations = 0

  const findOpen = (generation?: number) => {
    const state = store.getState()
    return state.status === 'open' && (generation ?? state.generation) === state.generation ? state : null
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,

    setScope(next: ChatQuoteScope | null): void {
      scope = next
      const own = findOpen()?.scope
      if (own && !(next && isSameScope(own, next))) replace(closed)
    },

    open(quote: ChatQuote): boolean {
      if (scope?.runtimeKey !== getRuntimeKey() || !scope.directory || !scope.sessionKey || !quote.markdownText.trim()) return false
      replace({ status: 'open', scope, quote, text: '', generation: ++generations })
      return true
    },

    cancel(generation?: number): boolean {
      if (!findOpen(generation)) return false
      replace(closed)
      return true
    },

    setText(text: string, generation: number): void {
      const state = findOpen(generation)
      if (state && state.text !== text) replace({ ...state, text })
    },

    /** Closes the quote. Answers whether it has gone to its composer: after a change of server that is gone. */
    attach(generation: number): boolean {
      const state = findOpen(generation)
      if (!state) return false
      const isReachable = state.scope.runtimeKey === getRuntimeKey()
      if (isReachable) addQuoteDraft(state.scope, state.quote, state.text)
      replace(closed)
      return isReachable
    },
  }
}
