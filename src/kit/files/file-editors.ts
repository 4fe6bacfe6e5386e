import { create } from 'zustand'
import { pathBaseName } from '../../lib/paths'
import { matchesWildcards } from '../../lib/wildcards'
import type { LoadView } from '../../ui/late-view'
import type { OpenFile } from './open-file'

// Editors that extensions bring along. Each works on the text that the file view has: what is typed there is unsaved text like any
// other, and outlives the editor.

/** What is in the editor and not yet in the file. */
export type EditorWork = {
  /** Takes it over and writes it to the disk. */
  save(): Promise<void>
  /** The same when the user turns away, where files are saved by themselves. */
  saveUnasked(): Promise<void>
  /** Takes it over. */
  settle(): Promise<unknown>
}

export type FileEditorProps = {
  directory: string
  path: string
  file: OpenFile
  visible: boolean
  readOnly: boolean
  /** It can't show this file. */
  onGiveUp: () => void
  /** Null when the editor goes. */
  onWork: (work: EditorWork | null) => void
}

export type FileEditor = {
  id: string
  label: string
  /** Names of files, with "*" for any text. */
  patterns: readonly string[]
  /** Also files that are no text. What it changes in those, it keeps by itself. */
  takesBytes: boolean
  load: LoadView<FileEditorProps>
}

const useFileEditors = create<{ editors: readonly FileEditor[] }>()(() => ({ editors: [] }))

/** Answers how to take it out again. */
export function enterFileEditor(editor: FileEditor): () => void {
  useFileEditors.setState(({ editors }) => ({ editors: [...editors, editor] }))
  return () => useFileEditors.setState(({ editors }) => ({ editors: editors.filter((other) => other !== editor) }))
}

export function useEditorsFor(path: string): readonly FileEditor[] {
  const editors = useFileEditors((state) => state.editors)
  const name = pathBaseName(path).toLowerCase()
  return editors.filter(({ patterns }) => patterns.some((pattern) => matchesWildcards(pattern.toLowerCase(), name)))
}
