import type { Dialog as BaseDialog } from '@base-ui/react/dialog'
import { createContext, use, useCallback, useLayoutEffect, useRef, useState, type ComponentProps, type Ref, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../button'
import { childElement } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { Icon } from '../icons/icon'
import { isSomethingOpening, useKeysAhead } from '../keys-ahead'
import { useLateModule } from '../late-module'
import { MutedSurfaceContext } from '../muted-surface'
import { openLayers } from '../open-layers'
import { usePopupActions, usePopupOpenState } from '../popups/popup-open-state'
import { latePopups, popups } from '../popups/late-library'
import { useSharedRef } from '../shared-ref'
import { goOnAtEnd } from '../text-entry'

export type DialogProps = Omit<BaseDialog.Root.Props, 'actionsRef'>

/** Whether the user has closed the dialog around, as by Escape. What is chosen in one may lead elsewhere, such as to another chat. */
const DismissalContext = createContext<RefObject<boolean>>({ current: false })

export function Dialog({ open, defaultOpen, onOpenChange, ...props }: DialogProps) {
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  const actionsRef = usePopupActions(state.isOpen)
  useKeysAhead(state.isOpen)
  const isDismissed = useRef(false)
  useLayoutEffect(() => {
    if (state.isOpen) isDismissed.current = false
  }, [state.isOpen])
  // Without `open` it has a trigger of its own, which is only drawn with the library.
  const BaseDialog = useLateModule(latePopups, open !== false)?.Dialog
  if (!BaseDialog) return null
  const followOpenChange: typeof state.onOpenChange = (isOpen, details) => {
    // The first half of a double click has opened it.
    if (details.reason === 'outside-press' && 'detail' in details.event && details.event.detail > 1) return details.cancel()
    isDismissed.current = !isOpen
    state.onOpenChange(isOpen, details)
  }
  return (
    <DismissalContext value={isDismissed}>
      <BaseDialog.Root open={open} defaultOpen={defaultOpen} onOpenChange={followOpenChange} actionsRef={actionsRef} {...props} />
    </DismissalContext>
  )
}

export function DialogTrigger({ asChild, children, ...props }: BaseDialog.Trigger.Props & { asChild?: boolean }) {
  const element = childElement(asChild, children)
  const { Dialog: BaseDialog } = popups()
  return (
    <BaseDialog.Trigger data-slot="dialog-trigger" {...props} render={element ?? props.render}>
      {element ? undefined : children}
    </BaseDialog.Trigger>
  )
}

function DialogPortal(props: BaseDialog.Portal.Props) {
  const { Dialog: BaseDialog } = popups()
  return <BaseDialog.Portal {...props} />
}

let shownOverlays = 0

/** Style sheets know by this mark that some dialog lies over the page. */
function useOpenDialogMark() {
  useLayoutEffect(() => {
    shownOverlays += 1
    document.documentElement.classList.add('mv-dialog-open')
    return () => {
      shownOverlays = Math.max(0, shownOverlays - 1)
      if (shownOverlays === 0) document.documentElement.classList.remove('mv-dialog-open')
    }
  }, [])
}

type DialogOverlayProps = WithClassName<BaseDialog.Backdrop.Props> & { ref?: Ref<HTMLDivElement> }

function DialogOverlay({ className, ...props }: DialogOverlayProps) {
  useOpenDialogMark()
  const { Dialog: BaseDialog } = popups()
  return (
    <BaseDialog.Backdrop
      data-slot="dialog-overlay"
      className={mergeClassNames(
        'mv-glass-backdrop fixed inset-0 z-50 bg-overlay/50 transition-opacity duration-150 ease-out dark:bg-overlay/80',
        'starting:opacity-0 data-ending-style:opacity-0',
        className,
      )}
      {...props}
    />
  )
}

const layerClasses =
  'mv-dialog-layer pointer-events-none fixed inset-x-0 top-0 bottom-(--mv-keyboard-inset,0px) z-50 flex items-center justify-center'

const textFields =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"], [type="reset"], [type="hidden"], :disabled), ' +
  'textarea:not(:disabled), [contenteditable="true"]'

type DialogContentProps = WithClassName<BaseDialog.Popup.Props> & {
  ref?: Ref<HTMLDivElement>
  showCloseButton?: boolean
  backdropProps?: DialogOverlayProps
  layerClassName?: string
}

/** The dialog in which another one is drawn. */
const SurroundingContext = createContext<RefObject<HTMLElement | null> | null>(null)

export function DialogContent({
  ref,
  showCloseButton = true,
  initialFocus,
  finalFocus,
  backdropProps,
  layerClassName,
  className,
  children,
  ...props
}: DialogContentProps) {
  const popupRef = useRef<HTMLDivElement | null>(null)
  // Text fields get the caret at once. A dialog of buttons and choices takes the focus itself: none is chosen for anybody.
  const focusFirstField = useCallback(() => {
    const popup = popupRef.current
    if (!popup || popup.contains(document.activeElement)) return true
    const field = popup.querySelector<HTMLElement>(textFields)
    if (field instanceof HTMLTextAreaElement) goOnAtEnd(field)
    return field ?? popup
  }, [])
  const surrounding = use(SurroundingContext)
  const stayInSurrounding = () => {
    // What has asked may have gone with the answer. Without this the focus would go on behind the dialog that is still open.
    const dialog = surrounding?.current
    const last = dialog && lastFocused.get(dialog)
    return (last?.isConnected ? last : dialog) ?? true
  }
  const findFocus = finalFocus ?? (surrounding ? stayInSurrounding : undefined)
  // What the dialog has led to keeps the focus: somebody may be writing there by now.
  const isFocusElsewhere = () => document.activeElement !== document.body && !popupRef.current?.contains(document.activeElement)
  const { Dialog: BaseDialog } = popups()
  return (
    <DialogPortal>
      <DialogOverlay {...backdropProps} />
      <div className={mergeClassNames(layerClasses, layerClassName)}>
        <BaseDialog.Popup
          ref={useSharedRef(popupRef, ref)}
          data-slot="dialog-content"
          data-state-slot="dialog"
          initialFocus={initialFocus ?? focusFirstField}
          finalFocus={typeof findFocus === 'function' ? (type) => !isFocusElsewhere() && findFocus(type) : findFocus}
          render={(attributes, { open }) => <DialogFrame isOpen={open} {...attributes} />}
          className={mergeClassNames(
            'mv-window-corners mv-modal-shadow pwa-dialog-content pointer-events-auto relative flex max-h-full w-full max-w-lg',
            'flex-col gap-4 overflow-x-hidden overflow-y-auto overscroll-contain rounded-xl bg-elevated p-5 text-elevated-foreground shadow-dialog outline-none',
            'data-nested-dialog-open:brightness-55 dark:data-nested-dialog-open:brightness-40',
            'transition-[opacity,scale,filter] duration-150 ease-out',
            'starting:scale-98 starting:opacity-0 data-ending-style:scale-98 data-ending-style:opacity-0',
            className,
          )}
          {...props}
        >
          <MutedSurfaceContext value={false}>
            <SurroundingContext value={popupRef}>{children}</SurroundingContext>
            {showCloseButton && <CloseButton />}
          </MutedSurfaceContext>
        </BaseDialog.Popup>
      </div>
    </DialogPortal>
  )
}

/** Where somebody was before the dialog that has led to what opens now. */
let passedOn: Element | null = null

/** By dialog, without its menus and lists. */
const lastFocused = new WeakMap<Element, HTMLElement>()

function noteFocus({ target }: FocusEvent): void {
  if (!(target instanceof HTMLElement)) return
  const layer = target.closest(openLayers)
  if (layer) lastFocused.set(layer, target)
  // It may have led to a terminal or a file instead. What closes later has nothing to do with that.
  else passedOn = null
}

globalThis.window?.addEventListener('focusin', noteFocus)

/** While it fades out, nobody can write into it any more. What is typed by then belongs to where the user was before. */
function DialogFrame({ isOpen, ref, ...attributes }: ComponentProps<'div'> & { isOpen: boolean }) {
  const frameRef = useRef<HTMLDivElement | null>(null)
  const isDismissed = use(DismissalContext)
  const [opener] = useState(() => document.activeElement)
  useLayoutEffect(() => {
    const { activeElement, body } = document
    if (isOpen || !(activeElement instanceof HTMLElement) || !frameRef.current?.contains(activeElement)) return
    // The focus leaves what is inert only with the next frame, and a quick key would still be for the closed dialog.
    activeElement.blur()
    const former = opener?.isConnected && opener !== body ? opener : passedOn
    passedOn = isSomethingOpening() ? former : null
    if (isDismissed.current && former instanceof HTMLElement && !passedOn) former.focus({ preventScroll: true })
  }, [isOpen, isDismissed, opener])
  return <div {...attributes} ref={useSharedRef(frameRef, ref)} inert={!isOpen} />
}

function CloseButton() {
  const { t } = useI18n()
  const { Dialog: BaseDialog } = popups()
  return (
    <BaseDialog.Close
      data-slot="dialog-close"
      render={<Button variant="ghost" size="icon" />}
      className="mv-touch-target absolute end-3 top-3"
    >
      <Icon name="close" />
      <span className="sr-only">{t('dialog.common.actions.close')}</span>
    </BaseDialog.Close>
  )
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  const classes = mergeClassNames('flex flex-col gap-1 text-center text-balance sm:text-start sm:text-pretty', className)
  return <div data-slot="dialog-header" className={classes} {...props} />
}

export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-footer"
      className={mergeClassNames('mv-dialog-footer flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
      {...props}
    />
  )
}

export function DialogTitle({ className, ...props }: WithClassName<BaseDialog.Title.Props>) {
  // The close button lies beside it.
  const classes = mergeClassNames('px-6 text-ui-header font-semibold wrap-anywhere sm:ps-0', className)
  const { Dialog: BaseDialog } = popups()
  return <BaseDialog.Title data-slot="dialog-title" className={classes} {...props} />
}

export function DialogDescription({ className, ...props }: WithClassName<BaseDialog.Description.Props>) {
  const { Dialog: BaseDialog } = popups()
  return (
    <BaseDialog.Description
      data-slot="dialog-description"
      className={mergeClassNames('text-ui text-muted-foreground', className)}
      {...props}
    />
  )
}
