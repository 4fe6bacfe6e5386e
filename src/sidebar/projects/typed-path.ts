import { decodeAddress } from '../../lib/decode-address'
import { foldText } from '../../lib/fold-text'
import { isAbsolutePath, normalizePath, parentDirectory, resolvePath } from '../../lib/paths'
import type { DirectoryEntry } from '../../runtime/files/files-api'

// What is typed into the folder chooser names a folder to look into, up to its last slash, and the beginning of a name in it.

export type TypedPath = {
  /** Absolute. Empty while it can't be known. */
  folder: string
  name: string
}

/** What begins with "~", or is no absolute path, counts from the home folder. */
export function readTypedPath(text: string, home: string): TypedPath {
  const typed = text
    .trim()
    .replaceAll('\\', '/')
    .replace(/(^~|(^|\/)\.\.?)$/, '$1/')
  const cut = typed.lastIndexOf('/') + 1
  const written = typed.slice(0, cut)
  const name = typed.slice(cut)
  if (isAbsolutePath(written)) return { folder: resolvePath(written, '.'), name }
  return { folder: home ? resolvePath(home, `./${written.replace(/^~\//, '')}`) : '', name }
}

export function joinTypedPath({ folder, name }: TypedPath): string {
  return folder && name ? resolvePath(folder, `./${name}`) : folder
}

export type FolderEntry = { type: 'up' | 'directory'; name: string; path: string }

/** Names that begin like the typed one come first, hidden folders last. Those show at the latest when their dot is typed. */
export function listFolderEntries({ folder, name }: TypedPath, listed: readonly DirectoryEntry[], showHidden: boolean): FolderEntry[] {
  const wanted = foldText(name)
  const rank = (entry: DirectoryEntry) => (entry.name === name ? 0 : foldText(entry.name).startsWith(wanted) ? 1 : 2)
  const isHidden = (entry: DirectoryEntry) => entry.name.startsWith('.')
  const folders = listed
    .filter((entry) => entry.isDirectory && foldText(entry.name).includes(wanted))
    .filter((entry) => showHidden || name.startsWith('.') || !isHidden(entry))
    .sort((one, other) => rank(one) - rank(other) || Number(isHidden(one)) - Number(isHidden(other)))
    .map((entry): FolderEntry => ({ type: 'directory', name: entry.name, path: normalizePath(entry.path) }))
  const parent = name ? null : parentDirectory(folder)
  return parent && parent !== folder ? [{ type: 'up', name: '..', path: parent }, ...folders] : folders
}

/** A path that was copied elsewhere may come in quotes, as from Windows, or as an address, and may stand behind what was in the field. */
export function unwrapPath(text: string): string {
  const [, path = text] = /["']((?:file:|[a-z]:|[~\\/]).*)["']\s*$/i.exec(text) ?? []
  const [, address] = /file:\/\/(\/[^/].*)/i.exec(path) ?? []
  return address ? decodeAddress(address) : path
}

/**
 * The address of a repository in what somebody has written: for a folder, within a whole command, or that of a page which shows a branch or
 * file of it. Only a folder called like one, `git@host:name`, would be taken for it.
 */
export function findRemoteAddress(text: string): string | undefined {
  const address = /(?:https?|ssh):\/\/[^\s"']*|[\w.-]+@[\w.-]+:[^\s"']*/.exec(text)?.[0]
  return address?.replace(/^(https?:\/(?:\/[^/?#]+){3,}?)(?:(?:\/-)?\/(?:tree|blob)\/|\/?[?#]).*/, '$1')
}

/** The folder that git would make for this address. */
export function repositoryNameOf(remoteUrl: string): string {
  return (
    remoteUrl
      .split(/[/:]/)
      .findLast(Boolean)
      ?.replace(/\.git$/, '') ?? ''
  )
}
