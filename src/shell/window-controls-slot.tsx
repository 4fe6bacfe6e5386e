import { useI18n } from '../i18n/i18n-provider'
import { useLayoutViews } from './layout-views'
import { useUIStore } from './ui-store'
import { LateView } from '../ui/late-view'

/** The buttons of a window without a frame of the system's, if the user wants them on this side. */
export function WindowControlsSlot({ side }: { side: 'start' | 'end' }) {
  const { direction } = useI18n()
  const load = useLayoutViews((state) => state.windowControls)
  const position = useUIStore((state) => state.desktopWindowControlsPosition)
  const isStart = position === (direction === 'rtl' ? 'right' : 'left')
  return load && isStart === (side === 'start') && <LateView load={load} props={{ visible: true, position }} />
}
