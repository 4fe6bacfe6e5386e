/*
 * Draws the open surfaces of the current folder as one flat list with keys. useMadeBodies lists
 * the bodies from the stores, chooses those to be made and remembers them between drawings;
 * Surface then puts each into its zone, with an error boundary of its own.
 */
import { memo, useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { sessionIdOfTab } from '../../shell/context-panel/context-panel-tabs'
import { useContextSurfaceViews, useWokenTabs } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView, lateView } from '../../ui/late-view'
import { usePanelDirectory } from './panel-directory'
import { surfaceLabel } from './rail/rail-surfaces'
import { chooseMadeBodies, listSurfaceBodies, noteMadeBodies, type SurfaceBody } from './surfaces/surface-bodies'
import { ViewedChat } from './surfaces/viewed-chat'
import { ContextZoneContainer } from './zones/context-zone-container'
import { useCoveringZone, useZoneViews } from './zones/zone-view'

/**
 * Made once, outside of the components: a component created while drawing would be a new type each
 * time, and React would mount it afresh.
 */
const FileSurface = lateView(() => import('./surfaces/file-surface').then((module) => module.FileSurface))

/**
 * The surfaces that are open around the chat. All are drawn here, and the zones only lend them room: so they can move from one
 * to another and stay as they are.
 */
export function ContextPanel() {
  // The key goes to React alone and is no prop. While it stays the same, a change of zone is only
  // a changed prop.
  return useMadeBodies().map(({ key, ...body }) => <Surface key={key} {...body} />)
}

function useMadeBodies(): SurfaceBody[] {
  const directory = usePanelDirectory()
  const views = useZoneViews(directory)
  const coveringZone = useCoveringZone(directory)
  const panels = useUIStore((state) => state.contextPanelByDirectory)
  const zones = useUIStore((state) => state.contextSurfaceZones)
  const surfaces = useContextSurfaceViews((state) => state.surfaces)
  const woken = useWokenTabs((state) => state.keys)
  const [made, setMade] = useState<ReadonlySet<string>>(new Set())

  const bodies = useMemo(
    () => listSurfaceBodies({ directory, panels, zones, views, coveringZone, surfaces }),
    [directory, panels, zones, views, coveringZone, surfaces],
  )
  const chosen = chooseMadeBodies(bodies, made, woken)
  const noted = noteMadeBodies(made, chosen)
  // Setting state while drawing makes React draw again at once. The comparison ends this, so
  // noteMadeBodies has to return the very same set when there is nothing to add.
  if (noted !== made) setMade(noted)
  return chosen
}

/** Drawn again only when something of its own changes. */
const Surface = memo(function Surface({ surface, zone, directory, tab, visible }: Omit<SurfaceBody, 'key'>) {
  const { t } = useI18n()
  // Keeps one object until a part of it changes, so that the view doesn't get a new prop at every
  // drawing.
  const place = useMemo(() => ({ directory, tab, visible }), [directory, tab, visible])
  const sessionId = sessionIdOfTab(tab)
  const view = tab.mode === 'file' ? <FileSurface editor={surface} place={place} /> : <LateView load={surface.load} props={place} />
  return (
    <ContextZoneContainer zone={zone} directory={directory} mode={tab.mode} label={surfaceLabel(tab.mode, t)} isShown={visible}>
      <ErrorBoundary>
        {sessionId && visible ? (
          <ViewedChat directory={tab.targetDirectory ?? directory} sessionId={sessionId}>
            {view}
          </ViewedChat>
        ) : (
          view
        )}
      </ErrorBoundary>
    </ContextZoneContainer>
  )
})
