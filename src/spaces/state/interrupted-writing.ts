import { z } from 'zod'
import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { toast } from '../../ui/toast'
import { refreshSpaces, useSpacesStore } from './spaces-store'

// A space's changes may reach the project only in part, as when the server ends meanwhile. It puts the files back, or leaves that to the user.

/** Spaces of which this window has told that already. */
const told = new Set<string>()

/** Follows the list of spaces. Answers how to leave. */
export function tellOfInterruptedWriting(): () => void {
  const look = () => {
    const { journey } = useSpacesStore.getState()
    for (const id of told) if (!journey?.get(id)?.interruption) takeNoticeBack(id)
    for (const space of journey?.values() ?? []) if (space.interruption !== null && !told.has(space.id)) tell(space)
  }
  look()
  return useSpacesStore.subscribe(look)
}

const noticeOf = (spaceId: string) => `interrupted-writing-${spaceId}`

function takeNoticeBack(spaceId: string): void {
  told.delete(spaceId)
  toast.dismiss(noticeOf(spaceId))
}

function tell({ id, name, interruption }: SpaceEntry): void {
  told.add(id)
  const options = { id: noticeOf(id), duration: Infinity }
  if (interruption === 'partly') {
    toast.error(translateNow('spaces.interrupted.partly', { name }), {
      ...options,
      action: { label: translateNow('spaces.apply.undo'), onClick: () => void takeBackChanges(id) },
    })
    return
  }
  const note = () => void callServer(`/api/spaces/${id}/interruption`, z.null(), { method: 'DELETE' }).catch(() => {})
  toast.warning(translateNow('spaces.interrupted.undone', { name }), {
    ...options,
    onDismiss: note,
    action: { label: translateNow('spaces.interrupted.seen'), onClick: note },
  })
}

/** Gives the project's files back what they were before changes of this space were written into them. Never rejects. */
export async function takeBackChanges(spaceId: string): Promise<void> {
  await callServer(`/api/spaces/${spaceId}/apply`, z.object({ paths: z.number() }), { method: 'DELETE' }).then(
    () => toast.success(translateNow('spaces.apply.undone')),
    (error: unknown) => toast.failure(translateNow('spaces.apply.undoFailed'), error),
  )
  await refreshSpaces()
}
