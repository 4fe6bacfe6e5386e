/*
 * Renders the board: it picks a project and a source, then gives the page to a repository's list
 * or to the Linear board. The choices live in useBoardStore and so outlast the page, while the
 * projects and the chat's active one come from useProjectsStore. For a repository, the path leads
 * from the project's folder to its repository, then to a host context, and with that to the
 * browser whose highlighted item is shown beside the list. Besides rendering, an effect listens to
 * the UI store while the page is mounted and settles which of the board and the pull request panel
 * gives way.
 */
import { useEffect } from 'react'
import { useKnownHosts } from '../../accounts/accounts-store'
import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { contextPanelDirectoryKey, getActiveZoneTab, getZoneState, isSurfaceShown } from '../../shell/context-panel/context-panel'
import { isPullRequestListTab } from '../../shell/context-panel/context-panel-tabs'
import { zoneOfSurface } from '../../shell/context-panel/context-surfaces'
import { isChatRowNarrow } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { FullPage } from '../../ui/full-page'
import { Placeholder } from '../../ui/placeholder'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { BrowserHead } from '../browser/browser-head'
import { useBrowser } from '../browser/use-browser'
import { HostObstacle } from '../data/host-obstacle'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { referenceKey } from '../data/references'
import { ItemView } from '../items/item-view'
import { LinearBoard } from '../linear/linear-board'
import { memoryOf, useBoardStore } from './board-store'
import { ListAndItem } from './list-and-item'
import { ProjectSelect } from './project-select'

const leave = () => useUIStore.getState().setSourceBoardOpen(false)

/** All issues and pull requests of a project, in the place of the chat. */
export function BoardPage() {
  const { t } = useI18n()
  // By then, a large panel that covered the others has got its former size back.
  useEffect(keepPullPanelAside, [])
  const projects = useProjectsStore((state) => state.projects)
  const activeId = useProjectsStore((state) => state.activeProjectId)
  const { projectId, source } = useBoardStore()
  const { isMobile } = useDeviceInfo()
  const hasLinear = useLinearWorkspaces().length > 0
  // Null passes for a host further down, so the repository source stays on offer as long as the
  // hosts are not known.
  const hosts = useKnownHosts()
  // Somebody who is signed in nowhere else means Linear, also without a project.
  const hasHost = projects.length > 0 && (hosts === null || hosts.some(({ accounts }) => accounts.length > 0))
  // The project chosen on the board comes first, then the chat's active one, then the first of
  // all. An id whose project is gone matches nothing and falls through, so this is undefined only
  // where there are no projects.
  const project = projects.find(({ id }) => id === projectId) ?? projects.find(({ id }) => id === activeId) ?? projects[0]
  // The stored source counts only where both are possible. With 'linear' stored and no workspace
  // this gives 'repository'; the store keeps 'linear', which applies again once there is a
  // workspace.
  const shown = !hasLinear ? 'repository' : hasHost ? source : 'linear'
  // Placed in the page's actions, or on a phone in a row of its own. The condition of that row
  // follows what the controls need to appear, including the two projects that ProjectSelect asks
  // for, so that no empty row takes up space.
  const choices = (
    <>
      {hasLinear && hasHost && (
        <SettingsSegmentedControl
          aria-label={t('sourceBoard.source.label')}
          className="shrink-0 flex-nowrap"
          value={shown}
          options={[
            { value: 'repository', label: t('sourceBoard.source.repository') },
            { value: 'linear', label: 'Linear' },
          ]}
          onChange={(next) => useBoardStore.setState({ source: next })}
        />
      )}
      {project && shown === 'repository' && (
        <ProjectSelect
          label={t('sourceBoard.project.label')}
          project={project}
          onChoose={({ id }) => useBoardStore.setState({ projectId: id })}
        />
      )}
    </>
  )
  return (
    <FullPage
      title={t('sourceBoard.title')}
      backLabel={t('sourceBoard.leave')}
      actions={!isMobile && choices}
      isFocused
      isWide
      onLeave={leave}
    >
      {isMobile && ((hasLinear && hasHost) || (shown === 'repository' && projects.length > 1)) && (
        <div className="flex flex-wrap gap-2 px-4 pb-2">{choices}</div>
      )}
      {!project && shown === 'repository' && <Placeholder icon="folder" title={t('sourceBoard.empty.noProjects')} />}
      {project && shown === 'repository' && <ProjectBoard key={project.id} project={project} />}
      {shown === 'linear' && <LinearBoard usualProject={project ?? null} />}
    </FullPage>
  )
}

/**
 * Beside the list, the pull request of a panel would pass for the highlighted one. So that panel makes way until the board is left, and
 * whoever opens the one of the chat's branch leaves the board. Answers how to stop.
 */
function keepPullPanelAside(): (() => void) | undefined {
  // There a panel lies over the board, or below it.
  if (isChatRowNarrow()) return undefined
  // Read once: closing the panel and bringing it back must concern the same directory, even if the
  // chat changes in between.
  const directory = getChatDirectory() ?? ''
  // Without an argument it reads the store as it is now. The listener also passes the state before
  // a change, to learn by the same rules which tab was in front then.
  const read = ({ contextPanelByDirectory, contextSurfaceZones: zones } = useUIStore.getState()) => {
    const panel = contextPanelByDirectory[contextPanelDirectoryKey(directory)]
    const zone = zoneOfSurface(zones, 'pr')
    const shown = panel && isSurfaceShown(panel, zones, 'pr') ? getActiveZoneTab(panel, zones, zone) : null
    return { zone, isOpen: panel !== undefined && getZoneState(panel, zone).isOpen, shown, tabs: panel?.tabs ?? [] }
  }
  const { closeContextZone, setActiveContextPanelTab } = useUIStore.getState()
  // Kept from before the closing, because afterwards the store no longer tells that this tab was
  // showing. It is what the listener brings back in the end.
  const { shown: aside, zone: formerZone } = read()
  if (aside) closeContextZone(directory, formerZone)
  // What subscribe returns ends the listening, and the effect uses it as its cleanup. The store
  // calls listeners within the change itself, so this one still hears that the board closes before
  // the page unmounts.
  return useUIStore.subscribe(({ isSourceBoardOpen }, before) => {
    const { zone, isOpen, shown, tabs } = read()
    if (isSourceBoardOpen && shown && isPullRequestListTab(shown)) {
      // Say an item's tab was in front and is closed, and the list's tab takes its place: the
      // former id is missing from the tabs, so the zone is closed again. If the former tab still
      // exists, or none was showing, somebody chose the list, and the board is left.
      const former = read(before).shown
      // Nobody has asked for it where it only follows an item that was closed.
      if (former && !tabs.some(({ id }) => id === former.id)) closeContextZone(directory, zone)
      else leave()
    }
    // At once: what is opened after that lies over it, as always.
    else if (!isSourceBoardOpen && before.isSourceBoardOpen && aside && !isOpen) setActiveContextPanelTab(directory, aside.id)
  })
}

/**
 * Its key is the project's id, so another project mounts it afresh and no hook state passes from
 * one repository to the next.
 */
function ProjectBoard({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const { repository: directory, hasNone } = useProjectRepository(project.path, true)
  const place = useHostPlace(directory, !hasNone)
  // Null until the host's place is ready. The hooks below run even so, because React needs them in
  // the same order at each render; the return for a missing context has to stay after them.
  const context = !hasNone && place.state === 'ready' ? place.context : null
  // The memory belongs to the directory, not to this component, so a board that is opened again
  // gets the same one until the memories are cleared.
  const browser = useBrowser(context, memoryOf(directory))
  // Two kinds are in play: the text for an empty list follows the kind of the list, the label of
  // the way back that of the highlighted item.
  const { highlighted, kind } = browser
  if (!context) return <HostObstacle place={hasNone ? { state: 'no-repository' } : place} />
  return (
    <ListAndItem
      browser={browser}
      describe={browser.describe}
      emptyText={t(kind === 'pull' ? 'references.picker.empty.pulls' : 'references.picker.empty.issues', { provider: context.provider })}
      head={<BrowserHead browser={browser} provider={context.provider} />}
      backLabel={t(highlighted?.kind === 'pull' ? 'sourceBoard.allPulls' : 'sourceBoard.allIssues', { provider: context.provider })}
    >
      {highlighted && (
        <ItemView
          key={referenceKey(highlighted)}
          item={highlighted}
          context={placeOfItem(context, highlighted.sourceRepo)}
          directory={directory}
          project={project}
          onChanged={() => void browser.list.reload()}
        />
      )}
    </ListAndItem>
  )
}
