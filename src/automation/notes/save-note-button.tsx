/*
 * Offers a button that stores the selected chat text as a note, together with the session and
 * message it came from. It draws nothing where the directory has no project. A toast tells the
 * outcome, and on success it can open the notes.
 */
import { longestNote } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { SelectionButton } from '../../kit/quotes/selection-button'
import { useScopeProject } from '../../sessions/projects/use-scope-project'
import type { SelectionProps } from '../../shell/chat/selection-buttons'
import { openInSight } from '../../shell/show-chat'
import { toast } from '../../ui/toast'
import { projectContextOf } from '../context/project-context-store'
import { openNotes } from './open-notes'

/** Keeps selected text of a chat with the notes of its project. */
export function SaveNoteButton({ text, messageId, sessionId, directory, onDone }: SelectionProps) {
  const { t } = useI18n()
  const project = useScopeProject(directory)
  if (!project) return null
  const save = async () => {
    // Runs before the request, so the selection is finished with whether or not saving works.
    onDone()
    try {
      // Text that is too long is refused, not cut, and the thrown reason reaches the same toast as
      // a failed request.
      if (text.length > longestNote)
        throw new Error(t('rightSidebar.contextNotesTodo.text.tooLong', { count: text.length, longest: longestNote }))
      await projectContextOf(project.id).createNote({ body: text, source: 'selection', origin: { sessionId, messageId } })
      toast.success(t('rightSidebar.contextNotesTodo.notes.selection.saved'), {
        action: { label: t('common.open'), onClick: () => openInSight(() => openNotes('notes', directory)) },
      })
    } catch (error) {
      toast.failure(t('rightSidebar.contextNotesTodo.toast.createNoteFailed'), error)
    }
  }
  return (
    <SelectionButton icon="sticky-note" onClick={() => void save()}>
      {t('rightSidebar.contextNotesTodo.notes.selection.action')}
    </SelectionButton>
  )
}
