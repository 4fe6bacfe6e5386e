import { useEffect, useState } from 'react'
import { isPathWithin, normalizePath, relativePath, resolvePath } from '../../lib/paths'
import { useChatsRoot } from '../../sessions/chat-scope'
import { readRepository } from '../../sessions/worktrees/read-repository'
import { useGitStore } from './git-store'
import { findNestedRepositories, useHasOwnRepository, useNestedRepositoriesStore, useShownRepository } from './nested-repositories'
import { refreshGitState } from './read-branch'

// A project's folder need not be a repository. It can be a part of one, lead there over a link, or hold several. Here its views find
// which repository they are about, and how the project names the files in it.

// ---- which repository

/** In milliseconds. */
const lookingAgain = 30_000

type ProjectRepository = {
  /** The folder itself, until it is known to hold others. */
  repository: string
  /** The folder holds no repository either. */
  hasNone: boolean
  /** Nor is there anything to compare in a bare one. */
  hasNoFiles: boolean
}

/** What the views of a folder are about: all follow the choice that is made in one of them. Looks only while somebody sees it. */
export function useProjectRepository(path: string, isVisible: boolean): ProjectRepository {
  const directory = normalizePath(path)
  const chatsRoot = useChatsRoot()
  // A chat outside all projects has a folder of its own, which nobody sees.
  const isOutside = !directory || isPathWithin(directory, chatsRoot)
  const isRepository = useHasOwnRepository(directory)
  const isNone = useGitStore(({ directories }) => directories.get(directory)?.isGitRepo === false)
  const isSearched = useNestedRepositoriesStore(({ found }) => found.has(directory))
  const repository = useShownRepository(directory)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    if (isOutside || !isVisible || isRepository) return
    const look = () => void refreshGitState(directory)
    if (isRepository === undefined) return look()
    void findNestedRepositories(directory).then(
      () => setFailed(false),
      () => setFailed(true),
    )
    // Somebody may begin one in a terminal.
    const timer = setInterval(() => !document.hidden && look(), lookingAgain)
    return () => clearInterval(timer)
  }, [directory, isOutside, isVisible, isRepository])
  const holdsNone = repository === directory && (isSearched || hasFailed)
  return {
    repository,
    hasNone: isOutside || (isNone && holdsNone),
    hasNoFiles: isOutside || (isRepository === false && holdsNone),
  }
}

// ---- which file

/** Where a folder lies in its checkout. Git names all files from the top of that. */
export type RepositoryPlace = {
  directory: string
  /** The top, as the folder's own path has it. */
  root: string
  /** The folder as git names it. Empty for the top. */
  pathInRoot: string
}

/** A folder of which nothing can be read counts as the top. */
export async function readRepositoryPlace(directory: string): Promise<RepositoryPlace> {
  const found = await readRepository(directory).catch(() => null)
  const { worktreeRoot = directory, pathInWorktree = '' } = found?.repository ?? {}
  return { directory, root: worktreeRoot, pathInRoot: pathInWorktree }
}

/** Null until it is read. */
export function useRepositoryPlace(directory: string, isRepository: boolean): RepositoryPlace | null {
  const [place, setPlace] = useState<RepositoryPlace | null>(null)
  useEffect(() => {
    if (!isRepository) return
    let isOver = false
    void readRepositoryPlace(directory).then((found) => !isOver && setPlace(found))
    return () => {
      isOver = true
    }
  }, [directory, isRepository])
  return place?.directory === directory ? place : null
}

/**
 * A file that git names, as the project knows it: its path on the disk with the links that lead to the project, so that it is the same
 * file wherever it is opened, and as it is read from the folder.
 */
export function nameFile({ directory, root, pathInRoot }: RepositoryPlace, path: string): { place: string; label: string } {
  if (pathInRoot && !path.startsWith(`${pathInRoot}/`)) {
    return { place: resolvePath(root, path), label: pathInRoot.replaceAll(/[^/]+/g, '..') + `/${path}` }
  }
  const place = resolvePath(directory, pathInRoot ? path.slice(pathInRoot.length + 1) : path)
  return { place, label: relativePath(place, directory) }
}
