import { z } from 'zod'
import { type SpaceEntry, type SpaceRemoval, spaceLoss, spaceRemoval } from '../../contract/spaces'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { refreshDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { useUIStore } from '../../shell/ui-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { openSpaceDialog } from './spaces-store'

/** In milliseconds. A space with very many files takes longer, and nobody waits for a question for that long. */
const longestLook = 5_000

/** Tells what would be lost. Answers whether the space may go. */
export async function askToRemoveSpace({ id, name, state, interruption }: Pick<SpaceEntry, 'id' | 'name' | 'state' | 'interruption'>): Promise<boolean> {
  const signal = AbortSignal.timeout(longestLook)
  const loss = await callServer(`/api/spaces/${id}/changes`, spaceLoss, { signal, failure: '' }).catch(() => ({ hasChanges: null, isAtWork: false, queued: 0 }))
  const warnings = [
    interruption === 'partly' && translateNow('spaces.delete.partly'),
    loss.isAtWork && translateNow('spaces.delete.atWork'),
    loss.hasChanges === null && translateNow('spaces.delete.unknown'),
    loss.hasChanges && translateNow('spaces.delete.unapplied'),
    loss.queued > 0 && translateNow(byCount(loss.queued, 'spaces.delete.queuedSingle', 'spaces.delete.queuedPlural'), { count: loss.queued }),
  ]
  return confirmQuestion.ask({
    title: translateNow('spaces.delete.title', { name }),
    message: [translateNow('spaces.delete.body'), ...warnings].filter(Boolean).join('\n\n'),
    action: translateNow('spaces.delete.confirm'),
    decline: translateNow('spaces.delete.cancel'),
    instead: loss.hasChanges && state === 'running' ? { label: translateNow('spaces.actions.apply'), run: () => openSpaceDialog('apply', id) } : undefined,
    destructive: true,
  })
}

const unkeptChats = z.object({ details: z.object({ tooLarge: z.array(z.string()), failed: z.number() }) })

/** Asks once more when there are chats that can't be kept. Rejects when the space could not be removed. */
export async function removeSpace(space: Pick<SpaceEntry, 'id' | 'name'>, deleteUnsavedChats = false): Promise<void> {
  const { id, name } = space
  try {
    const query = { deleteUnsavedChats: String(deleteUnsavedChats) }
    const { chats } = await callServer(`/api/spaces/${id}`, spaceRemoval, { method: 'DELETE', query, failure: translateNow('common.failure.noAnswer') })
    tellOfArchivedChats(name, chats)
  } catch (error) {
    const unkept = error instanceof ServerCallError && error.code === 'chats_not_saved' ? unkeptChats.safeParse(error.answer).data?.details : undefined
    if (!unkept) throw error
    const isAgreed = await confirmQuestion.ask({
      title: translateNow('spaces.delete.unkeptTitle', { name }),
      message: [
        unkept.failed > 0 && translateNow(byCount(unkept.failed, 'spaces.delete.unreadSingle', 'spaces.delete.unreadPlural'), { count: unkept.failed }),
        ...unkept.tooLarge.map((title) => translateNow('spaces.delete.tooLarge', { title })),
      ].filter(Boolean).join('\n\n'),
      action: translateNow('spaces.delete.anyway'),
      decline: translateNow('spaces.delete.cancel'),
      destructive: true,
    })
    if (isAgreed) await removeSpace(space, true)
  }
}

export function tellOfArchivedChats(name: string, { archived }: SpaceRemoval['chats']): void {
  void refreshDeletedSpaces()
  if (archived === 0) return
  const openArchive = () => {
    useUIStore.getState().closeMainSurfaces()
    useUIStore.getState().setArchivePageOpen(true)
  }
  toast.success(translateNow('spaces.delete.archived', { name }), { action: { label: translateNow('spaces.delete.openArchive'), onClick: openArchive } })
}
