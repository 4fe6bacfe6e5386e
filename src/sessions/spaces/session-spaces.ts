import { z } from 'zod'
import { create } from 'zustand'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson } from '../../runtime/browser-storage'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'

/** An isolated space, as far as it tells of the chats in it which project they belong to, and whether messages reach them. */
const sessionSpace = z.object({
  id: z.string(),
  name: z.string(),
  projectDirectory: z.string(),
  directory: z.string(),
  isRunning: z.boolean().default(true),
  /** It is being made or set up. */
  isInTheMaking: z.boolean().optional(),
})
export type SessionSpace = z.output<typeof sessionSpace>

export const spacesStorageKey = 'mv.sessions.spaces'
const storedSpaces = z.object({ runtimeKey: z.string(), spaces: z.array(sessionSpace) })

/** A window that begins in a space must know that before the server has answered, or it would go on in the project itself. */
function readSpaces(): readonly SessionSpace[] {
  const { success, data } = storedSpaces.safeParse(readJson(spacesStorageKey))
  return success && data.runtimeKey === runtimeMemoryKey() ? data.spaces : []
}

export const useSessionSpaces = create<{ spaces: readonly SessionSpace[] }>(() => ({ spaces: readSpaces() }))

registerRuntimeReset('caches', () => useSessionSpaces.setState({ spaces: readSpaces() }))

export function useSessionSpace(directory: string | null): SessionSpace | undefined {
  return useSessionSpaces(({ spaces }) => {
    const spaceId = spaces.length > 0 ? spaceIdOfDirectory(directory) : null
    return spaceId === null ? undefined : spaces.find(({ id }) => id === spaceId)
  })
}

/** Whether the folder is that of a space which is stopped: nobody there could answer. */
export function isStillSpace(directory: string): boolean {
  const spaceId = spaceIdOfDirectory(directory)
  return spaceId !== null && useSessionSpaces.getState().spaces.some(({ id, isRunning }) => id === spaceId && !isRunning)
}

/**
 * Where the original of a folder lies: a space has a copy of its project. The host of a repository, and who is signed in there, is a
 * matter of the original.
 */
export function originalOfFolder(directory: string, { spaces } = useSessionSpaces.getState()): string {
  const spaceId = spaces.length > 0 ? spaceIdOfDirectory(directory) : null
  const space = spaceId !== null && spaces.find(({ id }) => id === spaceId)
  return space ? space.projectDirectory + directory.slice(space.directory.length) : directory
}
