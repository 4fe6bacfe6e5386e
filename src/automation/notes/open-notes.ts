import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { askForFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { type NotesSectionName, useNotesPanelStore } from './notes-panel-store'

/** Shows one kind of notes beside the chat: those of the project that the folder belongs to. */
export function openNotes(section: NotesSectionName, directory = getChatDirectory()): void {
  useNotesPanelStore.setState({ section })
  if (!directory) return
  useUIStore.getState().openContextPanelTab(directory, { mode: 'notes' })
  askForFocus('notes')
}
