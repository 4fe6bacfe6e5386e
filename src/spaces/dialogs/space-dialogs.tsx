/*
 * Holds the windows that concern spaces: one for a space that exists, with its access, apply or
 * setup content, and one for creating a new space. Neither takes props. Other code opens them by
 * writing to the spaces store, and closing them writes there again.
 */
import { normalizePath } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useLastShown } from '../../ui/use-last-shown'
import { Dialog, DialogContent } from '../../ui/dialogs/dialog'
import { closeSpaceDialog, useSpacesStore } from '../state/spaces-store'
import { ApplyForm } from './apply-form'
import { CreateSpaceDialog } from './create-space-dialog'
import { SetupOutput } from './setup-output'
import { SpaceAccess } from './space-access'

export function SpaceDialogs() {
  return (
    <>
      <OneSpace />
      <NewSpace />
    </>
  )
}

/**
 * The store holds just the id of the project. The project is looked up on each render, so the
 * window also goes away when its project is no longer in the list.
 */
function NewSpace() {
  const projectId = useSpacesStore((state) => state.newSpaceProjectId)
  const journey = useSpacesStore((state) => state.journey)
  const project = useProjectsStore((state) => state.projects.find(({ id }) => id === projectId))
  const home = useDirectoryStore((state) => state.homeDirectory)
  if (!project) return null
  const path = normalizePath(project.path)
  // Both sides are normalized, so two spellings of one path count as the same project. The new
  // space gets the count plus one: with two spaces present it is number 3, and with no journey
  // loaded it is number 1.
  const others = [...(journey?.values() ?? [])].filter(({ projectDirectory }) => normalizePath(projectDirectory) === path)
  return (
    <CreateSpaceDialog
      project={project}
      projectName={projectName(project, home)}
      number={others.length + 1}
      onClose={() => useSpacesStore.setState({ newSpaceProjectId: null })}
    />
  )
}

/** What the window shows of one space. It closes when the space has gone. */
function OneSpace() {
  const dialog = useSpacesStore((state) => state.dialog)
  const space = useSpacesStore((state) => dialog && state.journey?.get(dialog.spaceId))
  const last = useLastShown(dialog)
  const kind = last?.kind
  const shown = useLastShown(space ?? null)
  // Whether the window is open follows the live dialog and space, while its content is drawn from
  // the values of useLastShown. The keys make React start a form afresh for another space, and the
  // access form for another provider too.
  return (
    <Dialog open={Boolean(dialog && space)} onOpenChange={(isOpen) => !isOpen && closeSpaceDialog()}>
      <DialogContent className="max-w-xl">
        {shown && kind === 'access' && <SpaceAccess key={`${shown.id} ${last?.provider}`} space={shown} provider={last?.provider} />}
        {shown && kind === 'apply' && <ApplyForm key={shown.id} space={shown} />}
        {shown && kind === 'setup' && <SetupOutput key={shown.id} space={shown} />}
      </DialogContent>
    </Dialog>
  )
}
