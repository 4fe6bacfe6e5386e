/*
 * Holds what the viewers of images and diagrams share: a dialog with a title bar and a close
 * button, and a box measured from the window. The two parts don't know each other. A viewer asks
 * `useViewerBox` for the room it has, fits its content into it and passes the resulting width to
 * `ViewerFrame`, while it sets the height on its own content. Whether the dialog is open stays
 * with the caller, who hears of closing through `onOpenChange`.
 */
import { type KeyboardEventHandler, type ReactNode, useSyncExternalStore } from 'react'
import { Dialog, DialogContent, DialogTitle } from '../../../ui/dialogs/dialog'
import { IconButton } from '../../../ui/icon-button'
import type { ToolOutputPopup } from '../popup'

export type ViewerProps = { popup: ToolOutputPopup; onOpenChange(open: boolean): void; isMobile: boolean }

type ViewerFrameProps = Pick<ViewerProps, 'onOpenChange'> & {
  open: boolean
  title: string
  closeLabel: string
  width: number
  /**
   * Sits on the dialog's content, so it also hears keys pressed while a button inside has the
   * focus.
   */
  onKeyDown?: KeyboardEventHandler
  children: ReactNode
}

/** One thing in front of everything, under its name. */
export function ViewerFrame({ open, onOpenChange, title, closeLabel, width, onKeyDown, children }: ViewerFrameProps) {
  return (
    <Dialog open={open} onOpenChange={(isOpen) => onOpenChange(isOpen)}>
      <DialogContent
        showCloseButton={false}
        className="static max-w-none min-w-40 gap-0 overflow-hidden p-0 starting:scale-none data-ending-style:scale-none"
        style={{ width }}
        onKeyDown={onKeyDown}
      >
        <div className="flex h-10 shrink-0 items-center gap-2 ps-3 pe-1.5">
          <DialogTitle title={title} className="min-w-0 flex-1 truncate p-0 text-ui font-medium">
            <bdi>{title}</bdi>
          </DialogTitle>
          <IconButton icon="close" label={closeLabel} hasTooltip={false} className="mv-touch-target" onClick={() => onOpenChange(false)} />
        </div>
        {children}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Stands outside the hook to stay the same function, because `useSyncExternalStore` subscribes
 * again whenever it is given another one.
 */
function followResize(wake: () => void): () => void {
  window.addEventListener('resize', wake)
  return () => window.removeEventListener('resize', wake)
}

/** The size of a viewer that takes these shares of the window's width and height, in pixels. */
export function useViewerBox(widthShare: number, heightShare: number): { width: number; height: number } {
  // Width and height are read as two numbers. A single snapshot object would be new at each
  // reading, and React would take that for a change without end.
  const width = useSyncExternalStore(followResize, () => window.innerWidth)
  const height = useSyncExternalStore(followResize, () => window.innerHeight)
  // A window 1200 wide with a share of 0.85 gives 1020. One 180 wide with a share of 0.86 would
  // give 155, so the lower limit of 160 applies.
  return { width: Math.round(Math.max(160, width * widthShare)), height: Math.round(Math.max(160, height * heightShare)) }
}
