import { isRecord } from '../../lib/is-record'
import { normalizePath } from '../../lib/paths'
import { readHostGlobal } from '../../runtime/host-globals'

/** A folder of the editor's workspace. */
export type EditorFolder = { name: string; path: string }

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** The folders that the editor has open; null outside of an editor, and when it names none. */
export function readEditorWorkspaceFolders(): EditorFolder[] | null {
  const config = readHostGlobal('__VSCODE_CONFIG__')
  if (!isRecord(config)) return null
  const named = Array.isArray(config.workspaceFolders) ? config.workspaceFolders.filter(isRecord) : []
  const folders = named.map(({ name, path }) => ({ name: textOf(name), path: textOf(path) })).filter(({ path }) => path)
  if (folders.length > 0) return folders
  const path = textOf(config.workspaceFolder)
  return path ? [{ name: '', path }] : null
}

/** The folder that the editor's window is about; empty when it names none. */
export function readEditorFolder(): string {
  const config = readHostGlobal('__VSCODE_CONFIG__')
  return isRecord(config) ? normalizePath(config.workspaceFolder) : ''
}
