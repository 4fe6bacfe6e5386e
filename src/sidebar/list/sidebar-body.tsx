import { memo, useEffect, useLayoutEffect } from 'react'
import { useCurrentBranchByDirectory } from '../../git/use-git-state'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { SidebarProject } from '../model/sidebar-group'
import type { SidebarRow } from '../model/sidebar-row'
import { SidebarBulkActions } from '../rows/bulk-actions'
import { SelectionEntriesProvider } from '../rows/selection-entries'
import { sessionPrefetch } from '../session-prefetch'
import { useSidebarProjects } from '../sidebar-projects'
import { setSearchMatchCount } from '../sidebar-view-store'
import { useMissingFolderChecks } from './missing-folders'
import { ProjectSessionMemory } from './project-session-memory'
import { SidebarProjectsList } from './projects-list'
import { useArchivedSessionFolders } from './use-archived-folders'
import { useProjectRepoStatus } from './use-project-repo-status'
import { useProjectSections } from './use-project-sections'
import { useRowModel } from './use-row-model'

type BodyProps = { isVisible: boolean; showOnlyMainWorkspace: boolean }

const BulkActions = memo(SidebarBulkActions)

/** Everything between toolbar and footer. It runs with every change of a session, and lets only what changed be drawn. */
export const SessionSidebarBody = memo(function SessionSidebarBody({ isVisible, showOnlyMainWorkspace }: BodyProps) {
  const projects = useSidebarProjects()
  const gitBranches = useCurrentBranchByDirectory()
  const sections = useProjectSections(projects, gitBranches)
  const model = useRowModel({ ...sections, projects, gitBranches, showOnlyMainWorkspace })
  useArchivedSessionFolders(sections.projectSections)
  useLayoutEffect(() => setSearchMatchCount(model.searchMatchCount), [model.searchMatchCount])
  return (
    <SelectionEntriesProvider entries={model.selectionEntries} descendantIds={model.selectionDescendantIds}>
      <ProjectChecks {...{ projects, isVisible }} />
      <BulkActions />
      <SidebarProjectsList model={model} />
      <ProjectSessionMemory {...sections} />
      {isVisible && <NeighbourPrefetch rows={model.rows} />}
    </SelectionEntriesProvider>
  )
})

/** What git and the disk say about the projects. */
const ProjectChecks = memo(function ProjectChecks({ projects, isVisible }: { projects: readonly SidebarProject[]; isVisible: boolean }) {
  useProjectRepoStatus(projects, isVisible)
  useMissingFolderChecks(projects, isVisible)
  return null
})

/** The session on screen has the network to itself for this long. */
const neighbourDelay = 800

/** Whoever goes through the list opens the session above or below next. */
function NeighbourPrefetch({ rows }: { rows: readonly SidebarRow[] }) {
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const sessions = currentId ? rows.filter((row) => row.kind === 'session').map(({ node }) => node.session) : []
  const neighbours = sessions.filter((_, index) => sessions[index - 1]?.id === currentId || sessions[index + 1]?.id === currentId)
  const targets = JSON.stringify(neighbours.map(({ id, directory }) => ({ id, directory })))
  useEffect(() => () => sessionPrefetch.reset(), [currentId])
  useEffect(() => {
    const timer = setTimeout(() => {
      for (const target of JSON.parse(targets) as { id: string; directory: string }[]) sessionPrefetch.schedule(target, 'neighbor')
    }, neighbourDelay)
    return () => clearTimeout(timer)
  }, [currentId, targets])
  return null
}
