import { useEffect } from 'react'
import { loadBindingOnce, peekBindingsBelow, useRepositoryBinding } from '../../accounts/repository-bindings'
import { findUsualRepository, type BindingRead } from '../../contract/source-control'
import { useGitStore } from '../../git/state/git-store'
import { findNestedRepositories } from '../../git/state/nested-repositories'
import { normalizePath } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { contextOf } from '../data/host-place'
import { loadRepositoryFacts } from '../data/references'

const mostRepositories = 10

/** Which addresses lead to items of the chat's own repositories has to be known before somebody presses one. */
export function useReadyLinks(isSignedIn: boolean): void {
  const directory = normalizePath(useChatDirectory())
  const isRepository = useGitStore(({ directories }) => directories.get(directory)?.isGitRepo)
  const { read } = useRepositoryBinding(directory, isSignedIn && isRepository === true)
  useEffect(() => void (read && loadFacts(read)), [read])
  const hasOthers = isSignedIn && isRepository === false
  useEffect(() => void (hasOthers && directory && loadNested(directory).catch(() => {})), [hasOthers, directory])
}

/** They tell the name that a repository has now, and what it was forked from. */
function loadFacts({ hosted }: BindingRead): void {
  const usual = findUsualRepository(hosted)
  const context = usual && contextOf(usual)
  if (context) void loadRepositoryFacts(context)
}

async function loadNested(directory: string): Promise<void> {
  const repositories = await findNestedRepositories(directory)
  await Promise.all(repositories.slice(0, mostRepositories).map(loadBindingOnce))
  peekBindingsBelow(directory).forEach(loadFacts)
}
