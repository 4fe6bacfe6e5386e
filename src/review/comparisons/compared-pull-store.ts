import { create } from 'zustand'
import type { ComparedPull } from '../../contract/walkthroughs'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The pull requests that somebody looks at, by the folder of their repository, and what was checked out there when they were chosen. */
type ComparedPulls = Readonly<Record<string, { pull: ComparedPull; branch?: string }>>
/** `awaitedIn`: the folder of one that somebody has just come for, and that the review is yet to show. */
const useComparedPulls = create<{ pulls: ComparedPulls; awaitedIn: string | null }>()(() => ({ pulls: {}, awaitedIn: null }))

/** With another branch the usual one is shown again. `choice` stays until somebody chooses anew. */
export function useComparedPull(directory: string): { pull?: ComparedPull; choice: unknown } {
  const folder = normalizePath(directory)
  const current = useGitStore(({ directories }) => directories.get(folder)?.status?.current)
  const choice = useComparedPulls(({ pulls }) => pulls[folder])
  const { pull, branch = current } = choice ?? {}
  return { pull: branch === current ? pull : undefined, choice }
}

export function comparePull(directory: string, { context, number, headSha }: ComparedPull): void {
  const folder = normalizePath(directory)
  const chosen = { pull: { context, number, headSha }, branch: useGitStore.getState().directories.get(folder)?.status?.current }
  useComparedPulls.setState(({ pulls }) => ({ pulls: { ...pulls, [folder]: chosen } }))
}

export const useIsPullAwaited = (directory: string) => useComparedPulls(({ awaitedIn }) => awaitedIn === normalizePath(directory))

export const awaitPull = (directory: string) => useComparedPulls.setState({ awaitedIn: normalizePath(directory) })

export const endPullWait = () => useComparedPulls.setState({ awaitedIn: null })

registerRuntimeReset('caches', () => useComparedPulls.setState({ pulls: {}, awaitedIn: null }))
