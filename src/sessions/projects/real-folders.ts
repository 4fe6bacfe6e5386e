import { z } from 'zod'
import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { readJson, writeText } from '../../runtime/browser-storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'

type Folders = Readonly<Record<string, string>>

const storageKey = 'mv.sessions.real-folders'
const storedFolders = z.object({ runtimeKey: z.string(), folders: z.record(z.string(), z.string()) })

/** By server, what this window was told. */
const told = new Map<string, Folders>()

/** A window that begins in such a folder must know its project before the server has answered. */
function readFolders(): Folders {
  const known = told.get(runtimeMemoryKey())
  if (known) return known
  const { success, data } = storedFolders.safeParse(readJson(storageKey))
  return success && data.runtimeKey === runtimeMemoryKey() ? data.folders : {}
}

/** By the path of a project that is opened by a link, where that leads: sessions begun in a terminal name this folder. */
export const useRealFolders = create<{ folders: Folders }>(() => ({ folders: readFolders() }))

registerRuntimeReset('caches', () => useRealFolders.setState({ folders: readFolders() }))

/** Answers whether that is new. */
export function noteRealFolder(projectPath: string, realFolder: string): boolean {
  const [path, folder] = [normalizePath(projectPath), normalizePath(realFolder)]
  const { [path]: held, ...others } = useRealFolders.getState().folders
  const isLink = folder !== path
  if (held === (isLink ? folder : undefined)) return false
  const folders = isLink ? { ...others, [path]: folder } : others
  told.set(runtimeMemoryKey(), folders)
  useRealFolders.setState({ folders })
  writeText(storageKey, JSON.stringify({ runtimeKey: runtimeMemoryKey(), folders }))
  return true
}
