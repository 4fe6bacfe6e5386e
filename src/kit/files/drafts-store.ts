import { create } from 'zustand'
import type { FileVersion } from '../../contract/files'
import type { TextForm } from './text-form'

// What was typed into files and not saved. It lives here and not in an editor, by server and path, and outlives the page: there is a
// draft exactly while a file has unsaved text.

export type FileDraft = {
  runtimeKey: string
  path: string
  /** As editors hold it: see `readText`. */
  text: string
  /** What the file had when the text was made from it. Missing where it could not be read. */
  base?: string
  form: TextForm
  /** The file that the text was made from. A save writes over nothing else. Missing on hosts that don't tell. */
  version?: FileVersion
  /** What a save has sent without an answer. The file may have it by now. */
  sent?: string
  changedAt: number
}

export const useFileDraftsStore = create<{ drafts: ReadonlyMap<string, FileDraft> }>()(() => ({ drafts: new Map() }))
