/*
 * Stops a message that would get nowhere because of the space its folder belongs to. Both checks
 * answer true after showing a toast that says why, and false when sending may go on, as for a
 * folder outside any space. One serves while spaces are switched off, the other while they are on.
 * The latter reads the list of spaces, the record of deleted ones and the models, and its first
 * matching case decides which toast appears.
 */
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import { translateNow } from '../../i18n/translate-now'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { explainUnreachable } from './explain-unreachable'
import { runSpaceAction } from './space-actions'
import { isDraftAwaiting } from './start-in-new-space'
import { findLackingProvider, hasNoModel, nameProvider } from './space-models'
import { openSpaceDialog, useSpacesStore } from './spaces-store'

/** Whoever opens an old chat may not know any more that it works in a space. */
export function refuseWhileOff(directory: string): boolean {
  // At the start of a window nobody knows yet what is switched on.
  if (spaceIdOfDirectory(directory) === null || !useProjectsStore.getState().hasServerSnapshot) return false
  const openSettings = () => {
    const { setSettingsPage, setSettingsDialogOpen } = useUIStore.getState()
    setSettingsPage('isolated-spaces')
    setSettingsDialogOpen(true)
  }
  toast.error(translateNow('spaces.off.refused'), { action: { label: translateNow('spaces.off.openSettings'), onClick: openSettings } })
  return true
}

/** Whether a message could not reach whom it is meant for in this folder, as when its space doesn't run. Says so, with the way out. */
export function refuseInStillSpace(directory: string, sessionId: string | null): boolean {
  const id = spaceIdOfDirectory(directory)
  if (id === null) return false
  const { journey } = useSpacesStore.getState()
  // Undefined both while the list hasn't been loaded and when the space isn't in it. The cases
  // below test `journey` where that difference matters.
  const space = journey?.get(id)
  const deleted = useDeletedSpaces.getState().spaces[spaceDirectory(id)]
  // What is only half written can begin elsewhere.
  if (sessionId === null && (space ? space.state === 'missing' : deleted)) {
    toast.error(translateNow('spaces.strip.gone'))
    return true
  }
  // A space that is in the list wins over a record of its deletion.
  if (deleted && !space) {
    toast.error(translateNow('spaces.strip.deleted', { name: deleted.name }))
    return true
  }
  // Only a loaded list can prove that a space is gone. A draft that still awaits its space passes,
  // since that space may not be listed yet.
  if (journey && !space && !isDraftAwaiting()) {
    toast.error(translateNow('spaces.strip.gone'))
    return true
  }
  if (space?.state === 'preparing' && !isDraftAwaiting()) {
    toast.error(translateNow('spaces.new.preparing', { name: space.name }))
    return true
  }
  if (space?.state === 'failed') {
    toast.error(translateNow('spaces.new.gone'), { description: space.failure?.message })
    return true
  }
  if (space?.state === 'missing' || space?.state === 'unreachable') {
    toast.error(translateNow(`spaces.strip.${space.state}`, { name: space.name, reason: explainUnreachable(space) }))
    return true
  }
  // Asked only of a running space, so a stopped one gets the offer to start it further down
  // instead of one about keys.
  const lacking = space?.state === 'running' ? findLackingProvider(space, sessionId) : null
  if (space && lacking !== null) {
    const give = { label: translateNow('spaces.keys.give'), onClick: () => openSpaceDialog('access', id, lacking) }
    toast.error(translateNow('spaces.state.needsKey', { provider: nameProvider(space, lacking) }), {
      description: translateNow('spaces.models.orChoose'),
      action: give,
    })
    return true
  }
  // Comes after the provider check, because that one can name what is lacking and this one can't.
  if (space?.state === 'running' && hasNoModel(directory)) {
    toast.error(translateNow('spaces.models.none'), {
      action: { label: translateNow('spaces.models.give'), onClick: () => openSpaceDialog('access', id) },
    })
    return true
  }
  // What passes here is a running space with nothing lacking, one being made for the awaiting
  // draft, or one that isn't known yet because the list hasn't loaded.
  if (space?.state !== 'exited') return false
  const start = { label: translateNow('spaces.actions.start'), onClick: () => void runSpaceAction(id, 'start') }
  toast.error(translateNow('spaces.strip.stopped', { name: space.name }), { action: start })
  return true
}
