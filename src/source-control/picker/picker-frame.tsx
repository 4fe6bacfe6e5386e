/*
 * Draws a picker with a search head, a list and a preview, side by side in a dialog or one at a
 * time on a phone. The browser passed in owns the list and the highlight; this component adds
 * which items are picked and whether the phone shows the preview. Keys, row activation and the
 * confirm button all end in `attach`, which reports the items and then closes. Enter pressed while
 * a search is still running is held until the results have settled.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { findChatInput } from '../../sessions/chat-scope'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { handleListNavigationKeys } from '../../ui/list-keys'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { ItemList, type ItemListProps } from '../browser/item-list'

type PickerFrameProps<Item extends object> = Pick<ItemListProps<Item>, 'browser' | 'describe' | 'emptyText'> & {
  title: string
  /** Above the list. The keys go from its search field to the list. */
  head: ReactNode
  /** Why there is nothing to choose from. */
  obstacle?: ReactNode
  /** The highlighted item. */
  preview: ReactNode
  /** What can be said about it. */
  option?: ReactNode
  /**
   * Gets at least one item, picked ones in the order they were picked. `onClose` follows directly,
   * without waiting for work started here.
   */
  onAttach(items: readonly Item[]): void
  onClose(): void
  /** Only one can be chosen. */
  isSingle?: boolean
}

/** A dialog in which one or several items are chosen. */
export function PickerFrame<Item extends object>(props: PickerFrameProps<Item>) {
  const { browser, describe, emptyText, title, head, obstacle, preview, option, onAttach, onClose, isSingle = false } = props
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const { highlighted, isSettled, items, keyOf } = browser
  // Holds the items themselves and not just their keys, so a pick survives a new search or filter
  // whose list no longer contains it.
  const [picked, setPicked] = useState<ReadonlyMap<string, Item>>(new Map())
  const [isPreviewOpen, setPreviewOpen] = useState(false)
  const headRef = useRef<HTMLDivElement>(null)
  // A phone's way back leads to the list first.
  const isInFront = isMobile && isPreviewOpen
  // Registered only while the preview covers the list, so going back then closes the preview and
  // not the whole picker.
  useEffect(() => (isInFront ? enterOverlayStack(() => setPreviewOpen(false)) : undefined), [isInFront])

  const toggle = (item: Item) =>
    setPicked((held) => {
      // React compares by identity, so a changed copy is needed for the ticks to redraw.
      const next = new Map(held)
      // `delete` returns false when the key was absent, and only then is the item added.
      if (!next.delete(keyOf(item))) next.set(keyOf(item), item)
      return next
    })
  const attach = (extra?: Item | null) => {
    // Works on a copy, and `extra` goes in under its key, so an item that is already picked isn't
    // attached twice: A and B with B as extra remain two.
    const all = new Map(picked)
    if (extra) all.set(keyOf(extra), extra)
    if (all.size === 0) return
    onAttach([...all.values()])
    onClose()
  }
  // Once something is picked, Enter attaches just the picks. With A picked and C highlighted, only
  // A goes; with no picks, C does.
  const attachHighlighted = () => attach(picked.size > 0 ? null : highlighted)

  // Whoever types a search and presses Enter means what that finds, not what the list showed before.
  const heldEnter = useRef<'attach' | 'toggle' | null>(null)
  const actOn = (wish: 'attach' | 'toggle') => {
    if (wish === 'attach') attachHighlighted()
    else if (highlighted) toggle(highlighted)
  }
  // Lets the effect below act on the latest highlight and picks without running again whenever
  // they change.
  const actOnHeld = useEffectEvent(actOn)
  const hasItems = items.length > 0
  // Suppose Enter is pressed while results are pending: the wish waits here and is carried out
  // when the search settles with items. If it settles empty, the wish is dropped, so a later list
  // can't set it off.
  useEffect(() => {
    if (!isSettled) return
    if (heldEnter.current && hasItems) actOnHeld(heldEnter.current)
    heldEnter.current = null
  }, [isSettled, hasItems])

  const onKeyDown = (event: KeyboardEvent) => {
    // During IME composition Enter belongs to the text being composed. Buttons and other controls
    // in the head keep their own keys, as only input fields are handled.
    if (isImeComposing(event) || !(event.target instanceof HTMLInputElement)) return
    const step = (key: string) => browser.step(key === 'ArrowDown' ? 1 : -1)
    if (handleListNavigationKeys(event, step)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') step(event.key)
    else if (event.key === 'Enter') {
      // Shift+Enter picks or unpicks and leaves the picker open. Where only one item can be
      // chosen, it attaches like plain Enter.
      const wish = event.shiftKey && !isSingle ? 'toggle' : 'attach'
      if (isSettled) actOn(wish)
      else heldEnter.current = wish
    } else {
      // Further typing changes the search, so an Enter held for the earlier words no longer
      // applies. Returning here skips `preventDefault`, which would keep the letter out of the
      // field.
      heldEnter.current = null
      return
    }
    event.preventDefault()
  }

  const shownItem = highlighted && (
    <ScrollableOverlay outerClassName="h-full min-h-0" disableHorizontal preventOverscroll>
      {preview}
    </ScrollableOverlay>
  )
  // A row's activation calls `attach` with its item, which joins the picks. This differs from
  // Enter, which leaves the highlighted item out once there are picks.
  const list = (
    <ItemList
      {...{ browser, describe, emptyText }}
      label={title}
      ticked={isSingle ? undefined : new Set(picked.keys())}
      onToggle={toggle}
      onActivate={attach}
      onShow={() => setPreviewOpen(true)}
      head={headRef}
    />
  )
  // What a phone shows in place of the list is meant, too. Beside the list it is only being read.
  const extra = isInFront || picked.size === 0 ? highlighted : null
  // Counts what the button will attach. With two picks and a third item highlighted, it is 2
  // beside the list but 3 in a phone's open preview, or 2 if the shown item is already picked.
  const count = picked.size + (extra && !picked.has(keyOf(extra)) ? 1 : 0)
  // Passes the same `extra` that was counted, so the number on the button matches what is
  // attached.
  const confirm = (
    <Button disabled={count === 0} size={isMobile ? 'touch' : undefined} onClick={() => attach(extra)}>
      {count > 1 ? t('references.picker.actions.attachCount', { count }) : t(`references.picker.actions.${isSingle ? 'choose' : 'attach'}`)}
    </Button>
  )

  // The phone layout unmounts the head and the list while the preview is open. Picks outlast that
  // because they are held in this component.
  if (isMobile) {
    return (
      <MobileOverlay open title={title} contentMaxHeightClassName="max-h-none" onClose={onClose}>
        <div className="flex h-[60dvh] flex-col gap-2">
          {obstacle ??
            (isPreviewOpen ? (
              <>
                <div>
                  <IconButton icon="arrow-left-s" label={t('references.picker.actions.back')} onClick={() => setPreviewOpen(false)} />
                </div>
                <div className="min-h-0 flex-1">{shownItem}</div>
                {option}
              </>
            ) : (
              <>
                <div ref={headRef} onKeyDown={onKeyDown}>
                  {head}
                </div>
                <div className="min-h-0 flex-1">{list}</div>
              </>
            ))}
          {!obstacle && (
            <div className="flex justify-end gap-2">
              {isPreviewOpen && !isSingle && highlighted && (
                <Button variant="outline" size="touch" onClick={() => toggle(highlighted)}>
                  {t(`references.picker.actions.${picked.has(keyOf(highlighted)) ? 'unselect' : 'select'}`)}
                </Button>
              )}
              {(isPreviewOpen || picked.size > 0) && confirm}
            </div>
          )}
        </div>
      </MobileOverlay>
    )
  }
  // `open` is constant, so the dialog disappears only when the caller stops rendering it in answer
  // to `onClose`. After attaching to a message, focus moves to the chat input if there is one.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        finalFocus={isSingle ? undefined : () => findChatInput() ?? true}
        className="h-[min(90dvh,52rem)] w-[min(72rem,calc(100vw-1.5rem))] max-w-none gap-0 overflow-hidden p-0"
      >
        <header className="flex flex-col gap-3 border-b p-4">
          <DialogTitle>{title}</DialogTitle>
          {!obstacle && (
            <div ref={headRef} onKeyDown={onKeyDown}>
              {head}
            </div>
          )}
        </header>
        {obstacle ?? (
          <>
            <div className="grid min-h-0 flex-1 divide-x sm:grid-cols-[5fr_7fr]">
              <div className="min-h-0 min-w-0">{list}</div>
              <div className="min-h-0 min-w-0 max-sm:hidden">{shownItem}</div>
            </div>
            <footer className="flex items-center gap-4 border-t px-4 py-3">
              <span className="text-meta text-muted-foreground max-sm:hidden">
                {picked.size > 0
                  ? t('references.picker.footer.selected', { count: picked.size })
                  : t(`references.picker.footer.hint${isSingle ? 'Single' : ''}`)}
              </span>
              <span className="ms-auto">{option}</span>
              <Button variant="ghost" onClick={onClose}>
                {t('references.picker.actions.cancel')}
              </Button>
              {confirm}
            </footer>
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}
