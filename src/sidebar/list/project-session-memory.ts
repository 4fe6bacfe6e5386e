/*
 * Remembers for each project the session last shown in it, and returns to it when the project
 * becomes active again. A layout effect reacts to the switch and turns the choice of
 * chooseProjectSwitchSelection into an opened session, a new draft or no change. A second effect
 * stores the shown session under the active project. The ref handledId makes sure that one switch
 * is handled once, however often the sections change afterwards.
 */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { setCurrentSession } from '../../sessions/current-session'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { readRememberedSession, rememberSession } from '../../sessions/projects/remembered-sessions'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { chooseProjectSwitchSelection } from '../model/project-switch'
import { listInPreorder, type SessionNode } from '../model/session-node'
import type { ProjectSection } from '../model/sidebar-group'
import { findOwningProject } from '../worktree-topology'
import { openDraft } from './sidebar-actions'
import type { SidebarSections } from './use-project-sections'

type MemorySources = Pick<SidebarSections, 'chats' | 'projectSections'>

const sessionsOf = ({ roots }: ProjectSection) => listInPreorder(roots).map(({ session }) => session)

function holds({ roots }: ProjectSection, sessionId: string | null): boolean {
  const isMeant = ({ session }: SessionNode) => session.id === sessionId
  // The roots are tried first, which spares flattening the tree when the session is one of them.
  return roots.some(isMeant) || listInPreorder(roots).some(isMeant)
}

/** A chat belongs to no project. An archived session is in no section, and belongs to its project all the same. */
function findOwnerId(currentSessionId: string | null, { chats, projectSections }: MemorySources): string | null {
  if (holds(chats, currentSessionId)) return null
  const listedIn = projectSections.find((section) => holds(section, currentSessionId))
  // The directory in the store is that of the current session, so the id passed in must be the
  // current one too. Without an owner for it the answer is null.
  return (listedIn?.project ?? findOwningProject(useSessionUiStore.getState().currentSessionDirectory))?.id ?? null
}

/** When another project becomes the active one, the chat shows the session that was last open in it. Draws nothing. */
export function ProjectSessionMemory({ chats, projectSections }: MemorySources) {
  // Null until the server's snapshot is there; no section is found then, and neither effect acts.
  const activeProjectId = useProjectsStore((state) => (state.hasServerSnapshot ? state.activeProjectId : null))
  const currentSessionId = useSessionUiStore((state) => state.currentSessionId)
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  const section = projectSections.find(({ project }) => project.id === activeProjectId)
  // The project whose switch was dealt with last. Null means none so far: going from null to A
  // only notes A, and going from A to B then makes a choice for B.
  const handledId = useRef<string | null>(null)

  useLayoutEffect(() => {
    // What is on screen at the start, and after a change of the server, is chosen elsewhere.
    if (!hasLoaded) handledId.current = null
    // Without a section or loaded sessions the switch stays pending and is taken up by a later
    // run. Runs for a project already handled end here, so new sessions do not change what the
    // user has open.
    if (!section || !hasLoaded || handledId.current === section.project.id) return
    const isFirst = handledId.current === null
    const { id, normalizedPath } = section.project
    // Noted before the exits below, so a switch passed over because of an open draft or dialog is
    // not made up for once that closes.
    handledId.current = id
    if (isFirst || useSessionUiStore.getState().newSessionDraft.open || useUIStore.getState().isNewWorktreeDialogOpen) return

    const { currentSessionDirectory } = useSessionUiStore.getState()
    // Another device has closed its project. Whoever closes one here has left the folder with it.
    if (currentSessionId && currentSessionDirectory === useDirectoryStore.getState().currentDirectory) return

    const sessions = sessionsOf(section)
    const choice = chooseProjectSwitchSelection({
      activeProjectId: id,
      currentSessionId,
      currentSessionOwnerProjectId: findOwnerId(currentSessionId, { chats, projectSections }),
      projectSessionIds: sessions.map((session) => session.id),
      rememberedSessionId: readRememberedSession(id),
    })
    if (choice.kind === 'open-draft') openDraft({ selectedProjectId: id, directoryOverride: normalizedPath })
    if (choice.kind !== 'select-session') return
    // Relies on the choice being one of projectSessionIds, which were taken from this same list.
    setCurrentSession(choice.sessionId, resolveSessionDirectory(sessions.find((session) => session.id === choice.sessionId)!))
  }, [section, hasLoaded, currentSessionId, chats, projectSections])

  // Right after a switch from A to B the current session is still one of A. Asking whether B's
  // section holds it keeps it from being stored as the last session of B.
  const shownId = section && currentSessionId && holds(section, currentSessionId) ? currentSessionId : null
  useEffect(() => {
    if (!activeProjectId || !shownId) return
    rememberSession(activeProjectId, shownId)
  }, [activeProjectId, shownId])
  return null
}
