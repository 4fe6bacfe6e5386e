import { useEffect } from 'react'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import { findUsualRepository } from '../../contract/source-control'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { contextOf } from '../data/host-place'
import { loadRepositoryFacts } from '../data/references'

/** Which addresses lead to items of the chat's own repository has to be known before somebody presses one. */
export function useReadyLinks(isSignedIn: boolean): void {
  const directory = normalizePath(useChatDirectory())
  const isRepository = useGitStore(({ directories }) => directories.get(directory)?.isGitRepo === true)
  const { read } = useRepositoryBinding(directory, isSignedIn && isRepository)
  const hosted = read?.hosted
  useEffect(() => {
    const usual = hosted && findUsualRepository(hosted)
    const context = usual && contextOf(usual)
    if (context) void loadRepositoryFacts(context)
  }, [hosted])
}
