import { useLayoutViews } from './layout-views'
import { WindowControlsSlot } from './window-controls-slot'

/** The top of a screen that fills the window and has no header: without it nobody could move or close a window without a frame. */
export function PlainTitleBar() {
  const hasControls = useLayoutViews((state) => state.windowControls !== null)
  return (
    <div
      className={`app-region-drag absolute top-0 right-[var(--mv-wco-right-inset,0px)] left-0 flex items-start justify-between ${hasControls ? 'h-11' : 'h-[var(--mv-wco-titlebar-height,0px)]'}`}
    >
      <span>
        <WindowControlsSlot side="start" />
      </span>
      <WindowControlsSlot side="end" />
    </div>
  )
}
