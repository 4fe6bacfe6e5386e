/*
 * Shows a notice for each `note-removed` event and lets the user restore the note from it. The
 * event carries the whole note, so undoing means creating it again from that copy and then pinning
 * it if it was pinned.
 */
import { useEffect } from 'react'
import { changedNoteSchema, createdNoteSchema } from '../../contract/project-context'
import { translateNow } from '../../i18n/translate-now'
import { summarizeMarkdown } from '../../lib/markdown-summary'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { type AppEvent, subscribeAppEvents } from '../../sync/events/app-event-stream'
import { toast } from '../../ui/toast'

type Removal = Extract<AppEvent, { type: 'note-removed' }>

/** The user may look elsewhere while an agent works. */
const timeToRegret = 60_000

/** Tells of the notes that agents delete, which can still come back. */
export function RemovedNotes(): null {
  useEffect(() => subscribeAppEvents((event) => {
    if (event.type !== 'note-removed') return
    // Taken when the event arrives, so that an undo pressed after a change of runtime doesn't
    // write the note to another server.
    const runtime = captureRuntime()
    const title = summarizeMarkdown(event.note.body.split('\n')[0]!)
    toast.message(translateNow('rightSidebar.contextNotesTodo.deleted.noteByAgent', { title }), {
      duration: timeToRegret,
      action: { label: translateNow('rightSidebar.contextNotesTodo.undo'), onClick: () => runtime.isCurrent() && void bringBack(event) },
    })
  }), [])
  return null
}

/** Where another window has done so already, nothing changes. */
async function bringBack({ projectId, note }: Removal): Promise<void> {
  const failure = translateNow('rightSidebar.contextNotesTodo.deleted.notBroughtBack')
  const path = `/api/projects/${encodeURIComponent(projectId)}/context/notes`
  try {
    await callServer(path, createdNoteSchema, { method: 'POST', body: note, failure })
    // Pinning is a second request and needs the note to exist under its old id. If it fails, the
    // note is back but unpinned, and the failure is shown.
    if (note.pinned) await callServer(`${path}/${encodeURIComponent(note.id)}`, changedNoteSchema, { method: 'PATCH', body: { pinned: true }, failure })
  } catch (error) {
    toast.failure(failure, error)
  }
}
