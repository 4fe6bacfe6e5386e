/*
 * Turns text selected in a transcript into material for the next message. While there is a
 * selection, a toolbar floats at it: quoting writes a draft for the composer straight away,
 * commenting opens an entry in the quote store that the comment field then edits until it is
 * attached or cancelled. The store keeps the quote and the written text, while component state
 * keeps the DOM range that the field is anchored to, so opening a comment has to set both.
 * Whatever is open is settled by `leave` before another comment takes its place.
 */
import {
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useChatActions } from '../../sessions/chat-scope'
import { registerCommentField } from '../../sessions/drafts/save-open-comments'
import { commentButtons } from '../../shell/chat/comment-buttons'
import { selectionButtons } from '../../shell/chat/selection-buttons'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { isSessionInSight } from '../../sync/activity/viewed-sessions'
import { IconButton } from '../../ui/icon-button'
import { keepFocus } from '../../ui/keep-focus'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { lateView } from '../../ui/late-view'
import { offerUndo } from '../../kit/editor/offer-undo'
// The pictures of half-written comments on files are there before the composer takes these.
import '../../kit/editor/use-pasted-images'
import { AnchoredLayer, rectOfRange } from '../../kit/quotes/anchored-layer'
import {
  addQuoteDraft,
  type ChatQuoteStore,
  createChatQuoteStore,
  type OpenChatQuote,
  takeLeftQuote,
} from '../../kit/quotes/chat-quote-store'
import { useComposerTarget } from '../composer/use-composer-target'
import { SelectionOfferStore } from './selection-offer-store'
import { SelectionButton } from '../../kit/quotes/selection-button'
import { setHighlight } from '../../kit/quotes/text-highlights'
import { useCommentKeys } from '../../kit/quotes/use-comment-keys'
import { useIsCovered } from '../../kit/quotes/use-in-sight'
import { useSelectedQuote } from '../../kit/quotes/use-selected-quote'

const CommentEditorInput = lateView(() => import('../../kit/editor/comment-editor-input').then((module) => module.CommentEditorInput))

/** Offers text that is selected in a transcript for the next message: as a bare quote, or with a comment. */
export function ChatSelectionLayer({ scrollNode }: { scrollNode: HTMLElement | null }) {
  const { target } = useComposerTarget()
  const { sessionId, directory } = target
  const { focusInput } = useChatActions()
  const [store] = useState(createChatQuoteStore)
  const state = useSyncExternalStore(store.subscribe, store.getState)
  const selected = useSelectedQuote(scrollNode)
  const buttons = selectionButtons.useEntries()
  const [commented, setCommented] = useState<Range | null>(null)

  /** What was begun on another passage, or in another chat, waits in the composer that it was begun for. */
  const leave = useCallback(() => {
    // Reads the store instead of the rendered state, so that `leave` keeps one identity and still
    // sees the latest text when it runs from a cleanup. Text of nothing but spaces counts as
    // unwritten and is cancelled.
    const open = store.getState()
    if (open.status === 'open' && open.text.trim()) store.attach()
    else store.cancel()
  }, [store])
  // The answer of `follow` is used in opposite ways: here a place that it accepts makes the
  // comment leave, whereas the effect below leaves when it does not accept the current target.
  useEffect(() => registerCommentField((place) => store.follow(place) && leave()), [store, leave])
  useEffect(() => {
    if (!store.follow(target)) leave()
  }, [store, leave, target])
  // `leave` depends on the store alone, which is made once, so this cleanup runs on unmount and
  // not on a change of chat.
  useEffect(() => leave, [leave])
  // `void` drops the answer, which React would otherwise take for the cleanup of the effect.
  useEffect(() => void takeLeftQuote(target.contextTarget), [target])

  let field: ReactNode = null
  // The range outlives its comment in state, so the store's status decides whether there is a
  // field to draw.
  if (state.status === 'open' && commented) {
    const reopen = () => {
      leave()
      setCommented(commented)
      store.open(state.scope, state.quote, state.text, state.images)
      // Without its words in sight, as in another chat, it waits in its composer.
      if (sessionId && rectOfRange(commented) && isSessionInSight(directory, sessionId)) keepKeysAhead()
      else store.attach()
    }
    // A new generation mounts a new field, so its refusal flag and its listeners start afresh
    // instead of carrying over from the comment before.
    field = <QuoteComment key={state.generation} {...{ store, state }} range={commented} onDone={focusInput} onReopen={reopen} />
  }
  // Opening a comment clears the selection, so an open field must be returned on this path too.
  if (!selected || !sessionId || !directory) return field

  const quote = () => {
    addQuoteDraft(target.contextTarget, selected.quote)
    clearSelection()
    focusInput()
  }
  // `text` is empty when the button was pressed, or holds what was typed over the selection. The
  // earlier comment has to leave before `open`, and the selection goes last, which takes the
  // toolbar away.
  const comment = (text: string) => {
    keepKeysAhead()
    leave()
    setCommented(selected.range)
    store.open(target, selected.quote, text)
    clearSelection()
  }
  return (
    <>
      {field}
      <SelectionBar range={selected.range} onQuote={quote} onComment={comment}>
        {buttons.map(({ id, part: EnteredButton }) => (
          <EnteredButton
            key={id}
            text={selected.quote.markdownText}
            messageId={selected.quote.messageId}
            sessionId={sessionId}
            directory={directory}
            onDone={clearSelection}
          />
        ))}
      </SelectionBar>
    </>
  )
}

function clearSelection(): void {
  getSelection()?.removeAllRanges()
}

/** Words that were only drawn anew are selected again. */
function clearLostSelection(): void {
  // A selection that still spans text is kept although its place was lost; one that has collapsed
  // to a point is removed.
  if (getSelection()?.isCollapsed) clearSelection()
}

/** The shortcut quotes, and whoever begins to type is writing a comment. */
function SelectionBar({
  range,
  onQuote,
  onComment,
  children,
}: {
  range: Range
  onQuote(): void
  onComment(text: string): void
  children: ReactNode
}) {
  const { t } = useI18n()
  const shortcut = useUIStore((state) => formatShortcutBinding(getShortcutBinding('add_selection_to_chat', state.shortcutOverrides)))
  // `onQuote` is a new function on each render. The effect event lets the offer below stay
  // registered for the same range and still call the latest one.
  const add = useEffectEvent(onQuote)
  // The function that `offer` answers is the cleanup here, so a new range or an unmount takes the
  // offer back. It leaves a newer offer alone, since it compares before it clears.
  useLayoutEffect(() => SelectionOfferStore.offer({ add: () => add(), dismiss: clearSelection }), [range])
  useCommentKeys(onComment)

  return (
    <AnchoredLayer
      role="toolbar"
      aria-label={t('chat.textSelection.label')}
      getAnchorRect={useCallback(() => rectOfRange(range), [range])}
      onAnchorLost={clearLostSelection}
      // A press would end the selection before the click.
      onMouseDown={keepFocus}
    >
      <SelectionButton icon="double-quotes-l" onClick={onQuote}>
        {t('chat.textSelection.quote')}
        <kbd aria-hidden="true" dir="ltr" className="font-sans text-micro font-normal text-faint-foreground pointer-coarse:hidden">
          {shortcut}
        </kbd>
      </SelectionButton>
      <SelectionButton icon="chat-1" onClick={() => onComment('')}>
        {t('chat.textSelection.comment')}
      </SelectionButton>
      {children}
    </AnchoredLayer>
  )
}

type QuoteCommentProps = {
  store: ChatQuoteStore
  range: Range
  state: OpenChatQuote
  onDone(): void
  /** Giving it up was a mistake. */
  onReopen(): void
}

/** What is written stays when the quoted text scrolls away or the user clicks elsewhere. */
function QuoteComment({ store, range, state, onDone, onReopen }: QuoteCommentProps) {
  const { t } = useI18n()
  const { scope, quote, text, images, generation } = state
  const buttons = commentButtons.useEntries()
  // Tells a cancelled comment from an attached one after both have left the store. It is a ref
  // because `addSpoken` may be called late, from a render that is long past.
  const isRefused = useRef(false)
  const owner = useId()
  const layerRef = useRef<HTMLDivElement>(null)
  // An empty field closes on a press outside of it. Once there is text, or when the press lands
  // within the layer, it stays.
  const leaveIfEmpty = useEffectEvent(({ target }: PointerEvent) => {
    if (!text.trim() && !layerRef.current?.contains(target as Node)) store.cancel(generation)
  })
  // Highlights are set under this component's own id, and setting an empty list under that id
  // takes them away again. The listener works in the capture phase, so an element that stops the
  // event on its way up can't hide a press from it.
  useEffect(() => {
    setHighlight('mv-comment-focus', owner, [range])
    const listeners = new AbortController()
    document.addEventListener('pointerdown', (event) => leaveIfEmpty(event), { capture: true, signal: listeners.signal })
    return () => {
      setHighlight('mv-comment-focus', owner, [])
      listeners.abort()
    }
  }, [owner, range])

  const attach = () => {
    store.attach()
    onDone()
  }
  // Speech can arrive after further typing or after closing, so the text comes from the store and
  // not from the render. "Look at " and "this" become "Look at this"; with no text yet, the filter
  // drops the empty part and no leading space is left.
  const addSpoken = (words: string) => {
    const open = store.getState()
    if (open.status === 'open' && open.generation === generation)
      store.setText([open.text.trimEnd(), words].filter(Boolean).join(' '), generation)
    // The comment has gone to the composer before its last words.
    else if (!isRefused.current) addQuoteDraft(scope.contextTarget, quote, words)
  }
  // The flag is set first, so that words still being transcribed are dropped instead of becoming a
  // draft. `text` is the rendered copy and outlives the cancelling, and undo is offered just when
  // it isn't blank.
  const cancel = () => {
    isRefused.current = true
    store.cancel(generation)
    onDone()
    if (text.trim()) offerUndo('inlineComment.toast.discarded', onReopen)
  }
  return (
    <AnchoredLayer
      ref={layerRef}
      hidden={useIsCovered(range)}
      role="dialog"
      aria-label={t('chat.textSelection.comment')}
      className="w-90 max-w-[calc(100vw-1rem)] items-end gap-1"
      getAnchorRect={useCallback(() => rectOfRange(range), [range])}
    >
      <CommentEditorInput
        identity={scope.identity}
        value={text}
        enterSubmits={() => true}
        imagePaste={images}
        placeholder={t('chat.textSelection.comment.placeholder')}
        className="relative flex-1 px-2 py-1"
        onChange={(value) => store.setText(value, generation)}
        onSubmit={attach}
        onCancel={cancel}
      />
      {buttons.map(({ id, part: EnteredButton }) => (
        <EnteredButton key={id} onTranscript={addSpoken} />
      ))}
      <IconButton icon="check" variant="default" label={t('chat.textSelection.comment.attach')} onClick={attach} />
    </AnchoredLayer>
  )
}
