/*
 * Offers one comment button for a selected range, in a layer anchored to the text or, on mobile,
 * in a bar at the bottom of the screen. The click and the typed keys share `onComment`; the click
 * passes an empty text.
 */
import { type MouseEvent, useCallback } from 'react'
import { createPortal } from 'react-dom'
import { AnchoredLayer, rectOfRange } from '../../kit/quotes/anchored-layer'
import { useCommentKeys } from '../../kit/quotes/use-comment-keys'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'

/** Floats above selected text; phones have a menu of their own there. Whoever begins to type is writing a comment, too. */
export function SelectionCommentButton({ range, onComment }: { range: Range; onComment: (text: string) => void }) {
  const { t } = useI18n()
  useCommentKeys(onComment)
  const { isMobile } = useDeviceInfo()
  // Measures when it is called, so the answer follows the text as it moves. The function stays the
  // same one until `range` changes.
  const getAnchorRect = useCallback(() => rectOfRange(range), [range])
  const bar = {
    role: 'toolbar',
    'aria-label': t('chat.textSelection.label'),
    // A press would end the selection before the click.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
  }
  const button = (
    <Button variant="ghost" size="sm" className="px-2 text-foreground pointer-coarse:h-touch" onClick={() => onComment('')}>
      <Icon name="chat-1" className="size-3.5 text-muted-foreground" />
      {t('chat.textSelection.comment')}
    </Button>
  )
  if (!isMobile)
    return (
      <AnchoredLayer getAnchorRect={getAnchorRect} {...bar}>
        {button}
      </AnchoredLayer>
    )
  // In the body, no transformed ancestor can become what `fixed` is measured from, and no
  // scrolling parent clips the bar.
  return createPortal(
    <div
      {...bar}
      className="fixed inset-x-0 bottom-0 z-50 flex justify-center border-t bg-popover p-1 pb-[max(0.25rem,env(safe-area-inset-bottom))] shadow-popup"
    >
      {button}
    </div>,
    document.body,
  )
}
