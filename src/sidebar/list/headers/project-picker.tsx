/*
 * Wraps a project's header in a dropdown that chooses the one project to show. The entries come
 * from the sidebar's projects, and the chosen id goes to the display mode store. The current id
 * comes in as projectId and marks the selected entry.
 */
import type { ReactElement } from 'react'
import { formatPathForDisplay } from '../../../lib/paths'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { projectDisplayLabel } from '../../../sessions/lists/list-labels'
import { ProjectIcon } from '../../../sessions/projects/project-icon'
import { useSessionDisplayModeStore } from '../../../shell/session-display-mode-store'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../../ui/popups/dropdown-menu'
import { useSidebarProjects } from '../../sidebar-projects'

/** While one project shows alone, its header chooses which. */
export function ProjectPicker({ projectId, children }: { projectId: string; children: ReactElement }) {
  const projects = useSidebarProjects()
  const home = useDirectoryStore((state) => state.homeDirectory)
  // The setter is handed to the radio group as it is, so the value of an entry must be the bare
  // project id.
  const choose = useSessionDisplayModeStore((state) => state.setSingleProjectId)
  // With asChild the trigger merges into the child, so children must be one element that takes the
  // trigger's props and ref. For arrow keys only the dropdown's own handler is skipped; the event
  // itself travels on.
  return (
    <DropdownMenu>
      {/* The arrows go on through the list. */}
      <DropdownMenuTrigger asChild onKeyDown={(event) => event.key.startsWith('Arrow') && event.preventBaseUIHandler()}>
        {children}
      </DropdownMenuTrigger>
      <DropdownMenuContent className="max-w-80 min-w-56">
        <DropdownMenuRadioGroup value={projectId} onValueChange={choose}>
          {projects.map((project) => (
            <DropdownMenuRadioItem key={project.id} value={project.id} closeOnClick title={formatPathForDisplay(project.path, home)}>
              <ProjectIcon project={project} className="mt-0.5" />
              <bdi className="truncate">{projectDisplayLabel(project, home)}</bdi>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
