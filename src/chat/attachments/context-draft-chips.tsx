/*
 * Shows the quotes and comments of a draft as chips, one per group, and opens a group's drafts in
 * a popover above them. `Chips` remembers the open group by its key, together with how it was
 * opened and which draft is being edited, and looks the group up afresh in each render. The
 * popover is a portal into `previewHost`, outside the row in the page, so presses are checked
 * against two refs, and one timer serves chips and popover alike. `QuotesInWords` puts the same
 * groups into a sentence.
 */
import { type KeyboardEvent, type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { removeComment } from '../../kit/editor/remove-comment'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { mergeClassNames } from '../../ui/class-names'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'
import { Icon } from '../../ui/icons/icon'
import { lateView } from '../../ui/late-view'
import { isPlainEscape } from '../../ui/list-keys'
import '../../ui/popups/popups.css'
import { useQuotes } from '../composer/content/message-quotes'
import { useContextMarkPublisher } from '../quotes/context-marks'
import { chipClasses } from './chip-look'
import { commentedPlaceOpener } from './commented-place-opener'
import { contextChipPopoverMaxHeight, contextDraftTitle, groupContextDrafts } from './context-draft-groups'
import { quotedPlaceOf, useQuoteMarks } from './use-quote-marks'

const ContextDraftPreviewItem = lateView(() => import('./context-draft-preview-item').then((module) => module.ContextDraftPreviewItem))

/**
 * Milliseconds from the pointer's leaving to the closing. Reaching a chip or the popover within
 * this time cancels it, which lets the pointer cross the gap.
 */
const closeDelay = 500

type ContextDraftChipsProps = {
  place: ContentPlace
  /** A positioned element: the drafts of a chip open above it. */
  previewHost: RefObject<HTMLElement | null>
  className?: string
}

/** For those who can't see the chips. */
export function QuotesInWords({ place }: { place: ContentPlace }) {
  const { t, locale } = useI18n()
  const drafts = useQuotes(place)
  const quotes = groupContextDrafts(drafts, t).map(({ label, isCounted, drafts: { length } }) =>
    isCounted ? t('common.labelled', { label, value: length }) : label,
  )
  return t('chat.chatInput.quotesAnnouncement', { quotes: new Intl.ListFormat(locale).format(quotes) })
}

/** The quotes and comments that go out with the next message. */
export function ContextDraftChips(props: ContextDraftChipsProps) {
  const drafts = useQuotes(props.place)
  // The state, timer and listeners of `Chips` exist only while there are drafts.
  return drafts.length > 0 ? <Chips drafts={drafts} {...props} /> : null
}

type ChipsProps = ContextDraftChipsProps & { drafts: readonly InlineCommentDraft[] }

function Chips({ place, drafts, previewHost, className }: ChipsProps) {
  const { t } = useI18n()
  const { identity, contextTarget: target } = place
  const updateDraft = useContextDraftsStore((state) => state.updateDraft)
  // The selector builds a new array at each call. The shallow comparison keeps unrelated changes
  // of the store from counting as new filenames.
  const attachmentFilenames = useComposerInputStore(
    useShallow((state) => selectAttachedFiles(state, identity).map(({ filename }) => filename)),
  )
  const publisher = useContextMarkPublisher()
  useQuoteMarks(publisher, place, drafts)

  const popoverId = useId()
  const rowRef = useRef<HTMLDivElement>(null)
  const popoverRef = useRef<HTMLDivElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** `isHovered`: only the pointer's resting opened it, so the click that follows must not close it. */
  const [opened, setOpened] = useState<{ key: string; isHovered: boolean; editedId?: string } | null>(null)
  const groups = groupContextDrafts(drafts, t)
  const group = groups.find(({ key }) => key === opened?.key)
  // Forgets a group whose last draft is gone; otherwise its popover would open by itself as soon
  // as a draft with the same key came back. Setting state while rendering is fine here, as the
  // condition no longer holds in the render that follows.
  if (opened && !group) setOpened(null)
  const isOpen = group !== undefined
  const isEditing = opened?.editedId !== undefined
  // The ref is read only while a group is open. Opening takes an event, so the elements are
  // mounted by then.
  const host = isOpen ? previewHost.current : null
  const maxHeight = usePopoverHeight(host)

  const openerOf = (draft: InlineCommentDraft) => {
    const open = commentedPlaceOpener(target, draft)
    return (
      open &&
      (() => {
        setOpened(null)
        open()
      })
    )
  }
  const stayOpen = () => clearTimeout(timer.current)
  const closeSoon = () => {
    // Clears the earlier timer first, so that no more than one is pending.
    stayOpen()
    // Whether to close is decided when the time is up, not when the pointer leaves: an edit begun
    // in between keeps the popover open.
    timer.current = setTimeout(() => setOpened((now) => (now?.editedId ? now : null)), closeDelay)
  }
  const edit = (editedId: string | undefined) => {
    // Null stays null, so an edit that ends after the closing does not open the popover again.
    setOpened((now) => now && { ...now, editedId })
    // The field that has the focus is about to go. Moving the focus to the popover keeps later key
    // presses, such as Escape, within reach of `closeOnEscape`.
    if (!editedId && popoverRef.current?.contains(document.activeElement)) popoverRef.current.focus()
  }

  // Depends on whether a popover is open, not on which one, so moving from chip to chip keeps the
  // listener and the place in the overlay stack.
  useEffect(() => {
    if (!isOpen) return
    const close = () => {
      // A comment is saved when its field is left.
      const field = document.activeElement
      // Has to happen before the state changes, while the field is still mounted and can handle
      // the blur.
      if (field instanceof HTMLElement && popoverRef.current?.contains(field)) field.blur()
      setOpened(null)
    }
    const leave = enterOverlayStack(close)
    const closeOutside = ({ target: pressed }: PointerEvent) => {
      // Suggestion lists count as inside, even where neither ref contains them; otherwise picking
      // a suggestion would close the popover.
      if (!(pressed instanceof Element) || pressed.closest('[data-slot="suggestion-list"]')) return
      if (!rowRef.current?.contains(pressed) && !popoverRef.current?.contains(pressed)) close()
    }
    const closing = timer
    // Listening in the capture phase also catches presses whose handlers stop them from bubbling.
    document.addEventListener('pointerdown', closeOutside, { capture: true })
    return () => {
      leave()
      document.removeEventListener('pointerdown', closeOutside, { capture: true })
      // Read through the ref at cleanup, so it is the latest timer that gets cancelled, not the
      // one from when the effect began.
      clearTimeout(closing.current)
      // Resets the focused mark here as well, for a popover that closes while one of its quotes
      // still has it.
      publisher?.focusMark(null)
    }
  }, [isOpen, publisher])

  // Hears keys from the popover too, because React passes events of a portal up through the
  // component tree.
  const closeOnEscape = (event: KeyboardEvent) => {
    if (!isOpen || !isPlainEscape(event)) return
    event.preventDefault()
    event.stopPropagation()
    // The open chip is found by its `aria-expanded`, so this comes before the state is reset.
    // Taking the focus also makes a comment field lose it, and thereby save.
    rowRef.current?.querySelector<HTMLElement>('[aria-expanded="true"]')?.focus()
    setOpened(null)
  }

  return (
    <div ref={rowRef} className={mergeClassNames('flex flex-wrap gap-1.5', className)} onKeyDown={closeOnEscape}>
      {groups.map(({ key, icon, label, drafts: { length }, isCounted }) => (
        <button
          key={key}
          type="button"
          aria-expanded={key === group?.key}
          aria-controls={key === group?.key ? popoverId : undefined}
          className={`mv-touch-target ${chipClasses} hover:bg-hover active:bg-active aria-expanded:bg-hover`}
          onPointerEnter={({ pointerType }) => {
            stayOpen()
            // Only a mouse opens by resting; a finger also enters the chip before its click.
            // During an edit, passing over another chip does not switch groups.
            if (pointerType === 'mouse' && !isEditing && key !== group?.key) setOpened({ key, isHovered: true })
          }}
          onPointerLeave={({ pointerType }) => pointerType === 'mouse' && closeSoon()}
          onClick={({ detail }) => {
            if (isEditing) return
            // Resting on a chip opens it with `isHovered` true, the first click only sets that to
            // false, and the second click closes it. A chip opened by a click closes with the next
            // one.
            setOpened(key === opened?.key && !opened.isHovered ? null : { key, isHovered: false })
            // The popover stands elsewhere in the order of the tab key.
            if (detail === 0) requestAnimationFrame(() => popoverRef.current?.focus())
          }}
        >
          <Icon name={icon} className={key === 'pr-check' ? 'size-3.5 text-error' : 'size-3.5 text-muted-foreground'} />
          <bdi className="truncate">{label}</bdi>
          {isCounted && <span className="font-medium text-info tabular-nums">{length}</span>}
        </button>
      ))}
      {group &&
        host &&
        createPortal(
          <div
            ref={popoverRef}
            id={popoverId}
            role="group"
            aria-label={group.label}
            tabIndex={-1}
            className={mergeClassNames(
              'mv-glass-popover absolute start-0 bottom-full z-40 mb-2 w-full max-w-[480px]',
              'overflow-y-auto rounded-lg text-ui shadow-popup outline-none',
            )}
            style={{ maxHeight }}
            onMouseEnter={stayOpen}
            onMouseLeave={closeSoon}
          >
            <ol className="divide-y">
              {group.drafts.map((draft, index) => {
                // A quote with a place in the chat is revealed there if a publisher exists; other
                // drafts fall back to the opener of their file, which may be undefined.
                const quoted = quotedPlaceOf(draft)
                return (
                  <ContextDraftPreviewItem
                    key={draft.id}
                    {...{ place, draft, index, attachmentFilenames }}
                    title={contextDraftTitle(draft, t)}
                    editing={draft.id === opened?.editedId}
                    onStartEdit={() => edit(draft.id)}
                    onEndEdit={() => edit(undefined)}
                    onRemove={() => removeComment(place, draft)}
                    onSaveComment={
                      draft.source === 'terminal' || draft.source === 'reference'
                        ? undefined
                        : (text) => updateDraft(target, draft.id, { text })
                    }
                    onFocusQuote={
                      publisher && draft.source === 'chat-quote'
                        ? (isFocused) => publisher.focusMark(isFocused ? draft.id : null)
                        : undefined
                    }
                    onRevealQuote={publisher && quoted ? () => publisher.reveal(quoted.messageId, quoted.anchor) : openerOf(draft)}
                  />
                )
              })}
            </ol>
          </div>,
          host,
        )}
    </div>
  )
}

/**
 * Keeps the popover between its host and the top of the area around it. The height is undefined
 * until the first measurement, and the last one is kept while the popover is closed.
 */
function usePopoverHeight(host: HTMLElement | null): number | undefined {
  const [height, setHeight] = useState<number>()
  useLayoutEffect(() => {
    if (!host) return
    // The nearest marked area sets the upper limit; without one it is 0, the top of the window.
    const bound = host.closest('[data-composer-bound]') ?? host.closest('[data-chat-area]')
    const observer = new ResizeObserver(() => {
      setHeight(contextChipPopoverMaxHeight(host.getBoundingClientRect().top, bound?.getBoundingClientRect().top ?? 0, innerHeight))
    })
    // The observer reports changes of size, not of position, so the form and the page are watched
    // too, as their resizing can shift the host. Observing an element also brings a first report,
    // which supplies the initial height.
    for (const element of [host, bound, host.closest('form'), document.documentElement]) if (element) observer.observe(element)
    return () => observer.disconnect()
  }, [host])
  return height
}
