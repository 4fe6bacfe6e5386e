import { createStore } from 'zustand'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { openCommentsKey } from '../../sessions/drafts/open-comments-store'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'
import { createPastedImages, type PastedImageAttachments } from '../editor/pasted-images'
import { forgetForm, keepForm, readLeftForm } from '../left-forms'

export type ChatQuote = { markdownText: string; messageId?: string; anchor?: QuoteAnchor }

/** `scope`: the composer that it was begun for. `text`: the comment that is being written. */
export type OpenChatQuote = {
  status: 'open'
  scope: ContentPlace
  quote: ChatQuote
  text: string
  images: PastedImageAttachments
  generation: number
}
export type ChatQuoteState = { status: 'closed' } | OpenChatQuote

export type ChatQuoteStore = ReturnType<typeof createChatQuoteStore>

const closed: ChatQuoteState = { status: 'closed' }

/** Puts a quote into a composer, where it waits for the next prompt. */
export function addQuoteDraft(target: ContextDraftTarget, { markdownText, messageId = '', anchor }: ChatQuote, comment = ''): void {
  const place = { fileLabel: messageId, startLine: 1, endLine: 1, ...(anchor && { anchor }) }
  const { addDraft } = useContextDraftsStore.getState()
  addDraft(target, { source: 'chat-quote', ...place, code: markdownText, language: '', text: comment.trim() })
}

const formOf = (target: ContextDraftTarget) => `quote:${openCommentsKey(target)}`
const formOfState = (state: ChatQuoteState) => (state.status === 'open' && state.text.trim() ? formOf(state.scope.contextTarget) : null)

/** A comment that was being written when its page went away, as by a reload, waits in the composer from now on. */
export async function takeLeftQuote(target: ContextDraftTarget): Promise<void> {
  const id = formOf(target)
  const left = await readLeftForm(id)
  if (left && forgetForm(id)) addQuoteDraft(target, left.quote as ChatQuote, String(left.text))
}

/** The quote that the user is commenting on. Whoever changes it names its generation, so a field of an earlier one can't. */
export function createChatQuoteStore() {
  const store = createStore<ChatQuoteState>(() => closed)
  const replace = (state: ChatQuoteState) => {
    const [former, next] = [formOfState(store.getState()), formOfState(state)]
    if (former && former !== next) keepForm(former, null)
    if (next && state.status === 'open') keepForm(next, { quote: state.quote, text: state.text })
    store.setState(state, true)
  }
  let generations = 0

  const findOpen = (generation?: number) => {
    const state = store.getState()
    return state.status === 'open' && (generation ?? state.generation) === state.generation ? state : null
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,

    open({ identity, contextTarget }: ContentPlace, quote: ChatQuote, text = '', images = createPastedImages()): void {
      replace({ status: 'open', scope: { identity, contextTarget }, quote, text, images, generation: ++generations })
    },

    /** Answers whether the quote is for this composer, whose chat may have got another folder since. */
    follow({ identity, contextTarget }: ContentPlace): boolean {
      const open = findOpen()
      const own = open?.scope.identity
      if (!own || own.runtimeKey !== identity.runtimeKey || own.sessionId !== identity.sessionId) return false
      if (own.directory !== identity.directory) replace({ ...open, scope: { identity, contextTarget } })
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

    /** Closes the quote: it waits in its composer from now on, whatever the window shows. */
    attach(): void {
      const state = findOpen()
      if (state) {
        addQuoteDraft(state.scope.contextTarget, state.quote, state.text)
        void state.images.attachCitedImages(state.scope.identity, state.text)
      }
      replace(closed)
    },
  }
}
