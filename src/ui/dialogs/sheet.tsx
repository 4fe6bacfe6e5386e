import type { Drawer } from '@base-ui/react/drawer'
import { useCallback, useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../button'
import { mergeClassNames } from '../class-names'
import { Icon } from '../icons/icon'
import { isImeComposing } from '../ime-composing'
import { popups } from '../popups/late-library'
import { closestDialogElement } from '../popups/popup-placement'
import '../popups/popups.css'
import { ScrollableOverlay } from '../scrolling/scroll-area'
import { useSharedRef } from '../shared-ref'
import { isTextEntryTarget } from '../text-entry'
import { coverWhatIsOpen, isTopSheet, useOpenSheet } from './open-sheets'
import { sheetRoot } from './sheet-root'

export type MobileOverlayProps = {
  open: boolean
  /** Heading, and name for assistive technology. */
  title: string
  /** Asked for by the close button, a tap beside the sheet, a drag downwards and Escape. The sheet never closes itself. */
  onClose: () => void
  children?: ReactNode
  /** Stays in sight below the scrolling content. */
  footer?: ReactNode
  className?: string
  /** Bounds the height of the content. */
  contentMaxHeightClassName?: string
  /** Draws a header of its own around the close button. */
  renderHeader?: (closeButton: ReactNode) => ReactNode
}

/** The sheet of a `MobileOverlay` that was opened. */
export function Sheet({ open, title, onClose, ...content }: MobileOverlayProps) {
  const { Drawer } = popups()
  const { close, isSettled } = useOpenSheet(open, onClose)
  const layerRef = useRef<HTMLDivElement>(null)
  // Kept when the sheet goes: it is asked about the focus then.
  const noteLayer = useCallback((layer: HTMLDivElement | null) => void (layer && (layerRef.current = layer)), [])
  const returnFocus = useReturnFocus(open, layerRef)

  const answerDismissal = (isOpen: boolean, details: Drawer.Root.ChangeEventDetails) => {
    if (isOpen) return
    if (details.reason === 'escape-key') {
      const isMeantForThis =
        isTopSheet(close) && !isImeComposing(details.event) && !isInAnotherDialog(details.event.target, layerRef.current)
      if (!isMeantForThis) return details.cancel()
    }
    if (details.reason === 'focus-out') return details.cancel()
    close()
  }

  return (
    <Drawer.Root open={open} modal="trap-focus" onOpenChange={answerDismissal}>
      <Drawer.Portal container={sheetRoot()}>
        <Drawer.Viewport
          ref={useSharedRef(noteLayer, coverWhatIsOpen)}
          role="dialog"
          aria-label={title}
          aria-modal="true"
          // What holds this component in its tree may be a row that can be pressed.
          onClick={(event) => event.stopPropagation()}
          className={mergeClassNames(
            'mv-sheet-layer mv-keyboard-inset-surface mv-bottom-safe-surface fixed inset-x-0 top-0 bottom-(--mv-keyboard-inset,0px) flex flex-col justify-end',
            'pr-(--mv-chat-inset-right,0px) pl-(--mv-chat-inset-left,0px)',
            !isSettled && 'mv-keyboard-inset-snap',
          )}
        >
          <Drawer.Backdrop forceRender className="mv-sheet-backdrop absolute inset-0 bg-overlay" />
          <Drawer.Popup
            role={undefined}
            finalFocus={returnFocus}
            className={mergeClassNames(
              'mv-sheet-panel mv-surface-elevated pwa-overlay-panel relative mx-auto flex',
              'max-h-[calc(100%-0.75rem-var(--mv-safe-area-top))] w-full max-w-lg flex-col',
              'rounded-t-xl bg-elevated text-elevated-foreground shadow-dialog outline-none',
              content.className,
            )}
          >
            <SheetContent title={title} onClose={close} {...content} />
          </Drawer.Popup>
        </Drawer.Viewport>
      </Drawer.Portal>
    </Drawer.Root>
  )
}

type SheetContentProps = Omit<MobileOverlayProps, 'open' | 'className'>

function SheetContent({
  title,
  onClose,
  children,
  footer,
  contentMaxHeightClassName = 'max-h-[min(70vh,520px)]',
  renderHeader,
}: SheetContentProps) {
  const { t } = useI18n()
  const closeButton = (
    <Button variant="ghost" size="icon" className="mv-touch-target size-8" aria-label={t('dialog.common.actions.close')} onClick={onClose}>
      <Icon name="close" />
    </Button>
  )
  return (
    <>
      <div aria-hidden="true" className="mx-auto mt-2 h-1 w-9 shrink-0 rounded-full bg-border-strong" />
      {renderHeader ? (
        renderHeader(closeButton)
      ) : (
        <div className="flex shrink-0 items-center gap-2 border-b border-border py-2 ps-3 pe-2">
          <h2 className="min-w-0 grow truncate text-ui font-semibold">{title}</h2>
          {closeButton}
        </div>
      )}
      <ScrollableOverlay
        disableHorizontal
        preventOverscroll
        useScrollShadow
        fillContainer={false}
        outerClassName={contentMaxHeightClassName}
      >
        <div className={mergeClassNames('pwa-overlay-scroll p-3', !footer && 'pb-[max(0.75rem,var(--mv-safe-area-bottom))]')}>
          {children}
        </div>
      </ScrollableOverlay>
      {footer && <div className="shrink-0 border-t border-border px-3 pt-2 pb-[max(0.5rem,var(--mv-safe-area-bottom))]">{footer}</div>}
    </>
  )
}

function isInAnotherDialog(target: EventTarget | null, layer: Element | null): boolean {
  const dialog = target instanceof Element ? closestDialogElement(target) : null
  return dialog !== null && dialog !== layer
}

/**
 * The focus goes back to what opened the sheet, but not into a text field: that would call up the on-screen keyboard. Nor is it taken
 * from what the sheet has led to.
 */
function useReturnFocus(isOpen: boolean, layerRef: RefObject<Element | null>): () => boolean {
  const openerRef = useRef<Element | null>(null)
  useLayoutEffect(() => {
    if (isOpen) openerRef.current = document.activeElement
  }, [isOpen])
  return useCallback(() => {
    const { activeElement, body } = document
    const isLeftBehind = !activeElement || activeElement === body || layerRef.current?.contains(activeElement) === true
    // A finger often leaves the focus nowhere, and the field that had it last is no better.
    return isLeftBehind && openerRef.current !== body && !isTextEntryTarget(openerRef.current)
  }, [layerRef])
}
