import { useLayoutStore } from '../../layout/layout-store'
import { RailButtons } from '../late-panels'
import { usePanelDirectory } from '../panel-directory'
import { useHasRail } from './rail-surfaces'

/** The bar at the end of the window, or below it on a phone held upright, with a button for each panel there is. */
export function ContextRail() {
  const directory = usePanelDirectory()
  const hasRail = useHasRail(directory)
  const endButtonsWidth = useLayoutStore((state) => state.endButtonsWidth)
  if (!hasRail) return null
  // Until the folder is known it keeps the place of its buttons: nothing moves when they come.
  return (
    <div className="mv-rail" data-below-buttons={endButtonsWidth > 0 || undefined}>
      {directory && <RailButtons directory={directory} />}
    </div>
  )
}
