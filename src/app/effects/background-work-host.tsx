import { useWindowParts } from '../../shell/window-parts'
import { LateView, leaveOut } from '../../ui/late-view'
import { useIsStartOver } from '../start-up/late-code'

type Props = { backgroundWorkEnabled: boolean }

/** Work on sessions that belongs to no screen. Every window that keeps sessions has one; it draws nothing. */
export function BackgroundWorkHost({ backgroundWorkEnabled: enabled }: Props) {
  const entered = useWindowParts((state) => state.backgroundWork)
  return useIsStartOver() && entered.map((load, index) => <LateView key={index} load={load} props={{ enabled }} onFailure={leaveOut} />)
}
