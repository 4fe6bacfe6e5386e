import { useEffect } from 'react'
import { create } from 'zustand'
import { getDirectoryAvailability } from '../../runtime/opencode/directory-availability'
import { awaitStartTurn } from '../../runtime/start-order'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useSyncContext } from '../../sync/sync-context'
import type { SidebarProject } from '../model/sidebar-group'

/** By path. It is kept here and not in the headers, which come and go while the list scrolls. */
const useMissingFolders = create<Record<string, boolean>>()(() => ({}))

registerRuntimeReset('middle-caches', () => useMissingFolders.setState({}, true))

export function useProjectFolderMissing(directory: string): boolean {
  return useMissingFolders((missing) => missing[directory] === true)
}

/** Looks at the projects' folders, and again when the user comes back to the window. An answer that tells nothing changes nothing. */
export function useMissingFolderChecks(projects: readonly SidebarProject[], enabled: boolean): void {
  const { runtimeKey } = useSyncContext()
  const paths = projects.map(({ normalizedPath }) => normalizedPath).sort().join('\n')
  useEffect(() => {
    if (!enabled || !paths) return undefined
    const stopped = new AbortController()
    const check = async (path: string) => {
      const availability = await getDirectoryAvailability(path)
      if (!stopped.signal.aborted && availability !== 'unknown') useMissingFolders.setState({ [path]: availability === 'missing' })
    }
    const checkAll = () => void Promise.all(paths.split('\n').map(check))
    void awaitStartTurn().then(() => !stopped.signal.aborted && checkAll())
    window.addEventListener('focus', checkAll, stopped)
    return () => stopped.abort()
  }, [enabled, paths, runtimeKey])
}
