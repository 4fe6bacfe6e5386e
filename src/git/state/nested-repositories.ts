import { z } from 'zod'
import { create } from 'zustand'
import { nestedRepositoriesSchema } from '../../contract/files'
import { normalizePath } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../runtime/browser-storage'
import { useGitStore } from './git-store'

// A project can be a plain folder that holds several repositories. The git panel shows one of them at a time.

type NestedRepositories = {
  /** By the folder around them. */
  found: ReadonlyMap<string, readonly string[]>
  chosen: ReadonlyMap<string, string>
}

const storageKey = 'mv.gitNestedRepoSelection.v1'
const mostChoices = 50
const storedSchema = z.array(z.tuple([z.string(), z.string(), z.string()])).catch([])
const readStored = () => storedSchema.parse(readJson(storageKey))

function begin(): NestedRepositories {
  const own = readStored().filter(([runtimeKey]) => runtimeKey === getRuntimeKey())
  return { found: new Map(), chosen: new Map(own.map(([, root, repository]) => [root, repository])) }
}

export const useNestedRepositoriesStore = create<NestedRepositories>()(begin)

registerRuntimeReset('caches', () => useNestedRepositoriesStore.setState(begin()))

/** Also answers what it finds. `root` is a normalised path. Rejects with the server's words. */
export async function findNestedRepositories(root: string): Promise<readonly string[]> {
  const runtime = captureRuntime()
  const { repositories } = await callServer('/api/fs/git-dirs', nestedRepositoriesSchema, { directory: root, query: { path: root } })
  const paths = repositories.map(({ path }) => normalizePath(path))
  if (runtime.isCurrent()) useNestedRepositoriesStore.setState(({ found }) => ({ found: new Map(found).set(root, paths) }))
  return paths
}

export function chooseNestedRepository(root: string, repository: string): void {
  useNestedRepositoriesStore.setState(({ chosen }) => ({ chosen: new Map(chosen).set(root, repository) }))
  const runtimeKey = getRuntimeKey()
  const others = readStored().filter(([key, place]) => key !== runtimeKey || place !== root)
  writeText(storageKey, JSON.stringify([[runtimeKey, root, repository], ...others].slice(0, mostChoices)))
}

/** Undefined until somebody has looked. What has all its files in worktrees shows one of those, as a plain folder does. */
export function useHasOwnRepository(directory: string): boolean | undefined {
  return useGitStore(({ directories }) => {
    const { isGitRepo, isBare } = directories.get(directory) ?? {}
    return isGitRepo && !isBare
  })
}

/** The repository that the git panel shows for a folder (a normalised path): its own, else one inside it. */
export function useShownRepository(directory: string): string {
  const hasNone = useHasOwnRepository(directory) === false
  const nested = useNestedRepositoriesStore(({ found, chosen }) => {
    const [repositories, choice] = [found.get(directory), chosen.get(directory)]
    return repositories && !repositories.includes(choice ?? '') ? repositories[0] : choice
  })
  return (hasNone && nested) || directory
}
