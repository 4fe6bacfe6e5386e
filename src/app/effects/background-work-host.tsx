import { useWindowParts } from '../../shell/window-parts'
import { LateView, leaveOut } from '../../ui/late-view'
import { useIsStartOver } from '../start-up/late-code'

/** Work on sessions that belongs to no screen. Every window that keeps sessions has one; it draws nothing. */
export function BackgroundWorkHost({ isMainWindow }: { isMainWindow: boolean }) {
  const entered = useWindowParts((state) => state.backgroundWork)
  return (
    useIsStartOver() &&
    entered.map(({ windows, load }, index) => {
      return (isMainWindow || windows === 'all') && <LateView key={index} load={load} props={{}} onFailure={leaveOut} />
    })
  )
}
