import { useEffect } from 'react'
import { create } from 'zustand'
import { type DeletedSpaces, deletedSpaces } from '../../contract/deleted-spaces'
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** Isolated spaces that have gone, by the folder of their chats. These are in the archive, and can only be read. */
export const useDeletedSpaces = create<{ spaces: DeletedSpaces; isAsked: boolean }>(() => ({ spaces: {}, isAsked: false }))

registerRuntimeReset('caches', () => useDeletedSpaces.setState({ spaces: {}, isAsked: false }))

/** Never rejects: without an answer the server still refuses what can't be. */
export async function refreshDeletedSpaces(): Promise<void> {
  const runtime = captureRuntime()
  const spaces = await callServer('/api/spaces/deleted', deletedSpaces).catch(() => null)
  if (spaces && runtime.isCurrent()) useDeletedSpaces.setState({ spaces, isAsked: true })
}

export function useDeletedSpace(directory: string | null | undefined): DeletedSpaces[string] | undefined {
  const id = spaceIdOfDirectory(directory)
  const isAwaited = useDeletedSpaces(({ isAsked }) => id !== null && !isAsked)
  useEffect(() => {
    // A list may have hundreds of such chats.
    if (!isAwaited || useDeletedSpaces.getState().isAsked) return
    useDeletedSpaces.setState({ isAsked: true })
    void refreshDeletedSpaces()
  }, [isAwaited])
  return useDeletedSpaces(({ spaces }) => (id === null ? undefined : spaces[spaceDirectory(id)]))
}
