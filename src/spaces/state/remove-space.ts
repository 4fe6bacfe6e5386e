/*
 * Finds out what deleting a space would destroy, puts that to the user, and carries out the
 * deletion. The question is built from the server's account of the space, the commands in its
 * terminals and unsaved files in this window, with a time limit on the two server reads so that it
 * appears even when they are slow. The deletion is a separate step, handed in as `act`, and may
 * bring a second question when some chats can't be kept. Chats that were archived are then
 * announced with a way to open them.
 */
import { z } from 'zod'
import { spaceDirectory } from '../../contract/space-folders'
import {
  type SpaceEntry,
  type SpaceLoss,
  type SpaceRemoval,
  type SpaceRemovalRequest,
  spaceLoss,
  spaceRemoval,
} from '../../contract/spaces'
import { storedFileDrafts } from '../../kit/files/draft-records'
import { listUnsavedFiles } from '../../kit/files/file-drafts'
import { formatList } from '../../i18n/format-list'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { revealInName } from '../../lib/hidden-characters'
import { pause } from '../../lib/pause'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { refreshDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { listTerminalCommands } from '../../terminal/sessions/terminal-calls'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import type { ConfirmDialogOptions } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast, type ToastAction } from '../../ui/toast'
import { openSpaceDialog, useSpacesStore } from './spaces-store'

/** In milliseconds. A space with very many files takes longer, and nobody waits for a question for that long. */
const longestLook = 5_000

/**
 * Stands in for the server's answer when that is late or fails. `hasChanges` is null and not
 * false, so the question says that changes are unknown instead of staying silent about them.
 */
const nobodyKnows = { hasChanges: null, isAtWork: false, otherWork: [], queued: 0 }

/** What ends with the space in its terminals. Null: nothing, as far as anybody can tell by then. */
export async function describeCommands(id: string): Promise<string | null> {
  // A failed call counts as no commands: they only add a line to a question and mustn't keep it
  // from being asked.
  const running = listTerminalCommands({ below: spaceDirectory(id) }).catch(() => [])
  const commands = await Promise.race([running, pause(longestLook).then(() => [])])
  return commands.length > 0 ? translateNow('spaces.commands', { names: formatList(commands.map(revealInName)) }) : null
}

/** Tells what would be lost, and asks anew when that changes meanwhile. `act`: deletes the space, as far as it is what the user was asked about. */
export async function askToRemoveSpace(id: string, act: (state: SpaceLoss['state']) => Promise<void>): Promise<void> {
  // Set by `describe` and awaited by `readState`, so `describe` has to run first.
  let reading: Promise<SpaceLoss>
  await askBeforeLoss({
    describe: async (hasChanged) => {
      reading = callServer(`/api/spaces/${id}/changes`, spaceLoss)
      // Started before the changes are awaited, so both limits run side by side and the wait is
      // about five seconds at worst, not ten.
      const running = describeCommands(id)
      // Losing the race doesn't cancel the request. `reading` goes on and can still deliver the
      // state later.
      const loss = await Promise.race([reading, pause(longestLook).then(() => nobodyKnows)]).catch(() => nobodyKnows)
      const commands = await running
      await storedFileDrafts
      // Looked up after the waiting, so that name and state are current. A space that has left the
      // list by now gives null.
      const space = useSpacesStore.getState().journey?.get(id)
      return space ? describeLoss(space, { ...loss, commands }, hasChanged) : null
    },
    // Waits for the real answer without a limit, and rejects if that request failed: the
    // substitute used for the question has no state to offer.
    readState: async () => (await reading).state,
    act,
  })
}

function describeLoss(
  { id, name, state, interruption, directory }: SpaceEntry,
  { hasChanges, isAtWork, otherWork, queued, commands }: Omit<SpaceLoss, 'state'> & { commands: string | null },
  hasChanged: boolean,
): ConfirmDialogOptions {
  // Entries that don't apply are false or null and are filtered out of the message. With
  // `hasChanges` null, `queued` 2 and nothing else, the user reads the body, the line about
  // unknown changes and the line with the count 2, parted by blank lines.
  const warnings = [
    interruption === 'partly' && translateNow('spaces.delete.partly'),
    isAtWork && translateNow(hasChanged ? 'spaces.delete.stopFirst' : 'spaces.delete.atWork'),
    commands,
    hasChanges === null && translateNow('spaces.delete.unknown'),
    hasChanges && translateNow('spaces.delete.unapplied'),
    listUnsavedFiles(directory).length > 0 && translateNow('spaces.delete.unsaved'),
    otherWork.length > 0 && translateNow('spaces.delete.otherWork', { names: formatList(otherWork.map(revealInName)) }),
    queued > 0 && translateNow(byCount(queued, 'spaces.delete.queuedSingle', 'spaces.delete.queuedPlural'), { count: queued }),
  ]
  // Unknown changes count as possible ones, so bringing them over is offered unless the server has
  // said that there are none. The space must be running or stopped.
  const canBringOver = hasChanges !== false && (state === 'running' || state === 'exited')
  return {
    title: translateNow('spaces.delete.title', { name }),
    message: [translateNow('spaces.delete.body'), ...warnings].filter(Boolean).join('\n\n'),
    action: translateNow('spaces.delete.confirm'),
    decline: translateNow('spaces.delete.cancel'),
    instead: canBringOver ? { label: translateNow('spaces.actions.apply'), run: () => openSpaceDialog('apply', id) } : undefined,
    destructive: true,
  }
}

const unkeptChats = z.object({ details: z.object({ tooLarge: z.array(z.string()), failed: z.number() }) })

/** Asks once more when there are chats that can't be kept. Rejects when the space could not be removed. */
export async function removeSpace(space: Pick<SpaceEntry, 'id' | 'name'>, request: SpaceRemovalRequest): Promise<void> {
  const { id, name } = space
  try {
    const { chats } = await callServer(`/api/spaces/${id}`, spaceRemoval, { method: 'DELETE', body: request })
    const archived = noteArchivedChats(name, chats)
    if (archived) toast.success(archived.text, { action: archived.action })
  } catch (error) {
    // Stays undefined for another kind of error, another code, or an answer without the expected
    // details. Such an error is passed on as it came.
    const unkept =
      error instanceof ServerCallError && error.code === 'chats_not_saved' ? unkeptChats.safeParse(error.answer).data?.details : undefined
    if (!unkept) throw error
    const isAgreed = await confirmQuestion.ask({
      title: translateNow('spaces.delete.unkeptTitle', { name }),
      message: [
        unkept.failed > 0 &&
          translateNow(byCount(unkept.failed, 'spaces.delete.unreadSingle', 'spaces.delete.unreadPlural'), { count: unkept.failed }),
        ...unkept.tooLarge.map((title) => translateNow('spaces.delete.tooLarge', { title })),
      ]
        .filter(Boolean)
        .join('\n\n'),
      action: translateNow('spaces.delete.anyway'),
      decline: translateNow('spaces.delete.cancel'),
      destructive: true,
    })
    // The repeated request keeps the rest of the first one, including the state the user was asked
    // about. Declining resolves without deleting anything, so the caller sees no failure.
    if (isAgreed) await removeSpace(space, { ...request, deleteUnsavedChats: true })
  }
}

/** Answers what is to be said of a removed space's chats. Null: it had none. */
export function noteArchivedChats(name: string, { archived }: SpaceRemoval['chats']): { text: string; action: ToastAction } | null {
  // Comes before the early return, since a space without archived chats has been deleted too.
  void refreshDeletedSpaces()
  if (archived === 0) return null
  const openArchive = () => {
    useUIStore.getState().closeMainSurfaces()
    useUIStore.getState().setArchivePageOpen(true)
  }
  return {
    text: translateNow('spaces.delete.archived', { name }),
    action: { label: translateNow('spaces.delete.openArchive'), onClick: () => openInSight(openArchive) },
  }
}
