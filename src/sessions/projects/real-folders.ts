import { z } from 'zod'
import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { readJson, writeText } from '../../runtime/browser-storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'

type Folders = Readonly<Record<string, string>>

const storageKey = 'mv.sessions.real-folders'
const storedFolders = z.object({ runtimeKey: z.string(), folders: z.record(z.string(), z.string()) })

/** A window that begins in such a folder must know its project before the server has answered. */
function readFolders(): Folders {
  const { success, data } = storedFolders.safeParse(readJson(storageKey))
  return success && data.runtimeKey === runtimeMemoryKey() ? data.folders : {}
}

/** By the path of a project that is opened by a link, where that leads: sessions begun in a terminal name this folder. */
export const useRealFolders = create<{ folders: Folders }>(() => ({ folders: readFolders() }))

registerRuntimeReset('caches', () => useRealFolders.setState({ folders: readFolders() }))

export function noteRealFolder(projectPath: string, realFolder: string): void {
  const [path, folder] = [normalizePath(projectPath), normalizePath(realFolder)]
  const { [path]: held, ...others } = useRealFolders.getState().folders
  const isLink = folder !== path
  if (held === (isLink ? folder : undefined)) return
  const folders = isLink ? { ...others, [path]: folder } : others
  useRealFolders.setState({ folders })
  writeText(storageKey, JSON.stringify({ runtimeKey: runtimeMemoryKey(), folders }))
}
