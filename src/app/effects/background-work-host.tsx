import { useSessionRetention } from '../../sessions/operations/session-retention'
import { LazyView } from '../../shell/lazy-view'
import { useWindowParts } from '../../shell/window-parts'

type Props = { backgroundWorkEnabled: boolean }

/** Work on sessions that belongs to no screen. Every window that keeps sessions has one; it draws nothing. */
export function BackgroundWorkHost({ backgroundWorkEnabled: enabled }: Props) {
  useSessionRetention({ enabled })
  const entered = useWindowParts((state) => state.backgroundWork)
  return entered.map((load, index) => <LazyView key={index} load={load} props={{ enabled }} onFailure={ignoreFailure} />)
}

/** The view has told the console. What works in the background must not disturb what the user does. */
function ignoreFailure(): void {}
