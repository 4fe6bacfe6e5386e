import { useMemo, useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { getGitStatus } from '../../git/api/repository-api'
import { findNestedRepositories, useNestedRepositoriesStore } from '../../git/state/nested-repositories'
import { isPathWithin, relativePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readRepository } from '../../sessions/worktrees/read-repository'

// What git says of the files and folders of a tree.

export type ChangeCounts = { modified: number; added: number }

export type GitMarks = {
  /** One of git's letters for each changed file, by absolute path. */
  letterByPath: ReadonlyMap<string, string>
  /** Of the files below a folder. What was deleted is no longer there. */
  countsByDir: ReadonlyMap<string, ChangeCounts>
}

const noMarks: GitMarks = { letterByPath: new Map(), countsByDir: new Map() }

type StatusEntry = GitStatus['files'][number]

/** What was done last counts. Only a new file stays one whatever is written into it. */
function letterOf({ index, working_dir: working }: StatusEntry): string {
  return index === 'A' || working === ' ' ? index : working
}

/** `top`: the folder that the paths of the entries begin at. */
export function gitStatusDecorations(top: string, entries: readonly StatusEntry[]): GitMarks {
  const letterByPath = new Map<string, string>()
  const countsByDir = new Map<string, ChangeCounts>()
  for (const entry of entries) {
    const path = `${top}/${entry.path}`
    if (letterByPath.has(path)) continue
    const letter = letterOf(entry)
    letterByPath.set(path, letter)
    if (letter === 'D') continue
    const isAdded = letter === 'A' || letter === '?'
    for (let end = path.lastIndexOf('/'); end >= top.length; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end)
      const { modified, added } = countsByDir.get(folder) ?? { modified: 0, added: 0 }
      countsByDir.set(folder, isAdded ? { modified, added: added + 1 } : { modified: modified + 1, added })
    }
  }
  return { letterByPath, countsByDir }
}

/** The marks of a workspace, and how to read them. Without a repository there are none. */
export function useGitMarks(root: string): { marks: GitMarks; refreshMarks: () => void } {
  const [known, setKnown] = useState({ root, marks: noMarks })
  const refreshMarks = useMemo(() => createMarksReader(root, (marks) => setKnown({ root, marks })), [root])
  return { marks: known.root === root ? known.marks : noMarks, refreshMarks }
}

/** Git takes its time in a large repository: it is asked once more at most, however often something changes meanwhile. */
function createMarksReader(root: string, tell: (marks: GitMarks) => void): () => void {
  const runtime = captureRuntime()
  let isReading = false
  let isOutdated = false
  const read = async () => {
    isOutdated = isReading
    if (isReading) return
    isReading = true
    const marks = await readMarks(root).catch(() => null)
    isReading = false
    if (!runtime.isCurrent()) return
    if (marks) tell(marks)
    if (isOutdated) void read()
  }
  return () => void read()
}

/** Each of them costs as much as the workspace's own. */
const mostInnerRepositories = 10

async function readMarks(root: string): Promise<GitMarks> {
  const { repository } = await readRepository(root)
  const status = repository && (await getGitStatus(root).catch(unlessBare))
  if (!status) {
    const inner = useNestedRepositoriesStore.getState().found.get(root) ?? (await findNestedRepositories(root))
    return gitStatusDecorations(root, await readInnerRepositories(root, inner))
  }
  // Where links lead elsewhere, git names the folder otherwise than the workspace does.
  const top = isPathWithin(root, repository.worktreeRoot) ? repository.worktreeRoot : root
  const { files } = status
  const inner = files.filter(({ nested }) => nested).map(({ path }) => `${top}/${path}`)
  // Of a repository that it knows nothing about, git only says that it is new.
  const own = files.filter(({ nested }) => nested !== 'repository')
  return gitStatusDecorations(top, [...own, ...(await readInnerRepositories(top, inner))])
}

/** What has all its files in worktrees is marked as a plain folder with repositories. */
function unlessBare(failure: unknown): undefined {
  if (!(failure instanceof ServerCallError) || failure.code !== 'bare-repository') throw failure
}

async function readInnerRepositories(top: string, repositories: readonly string[]): Promise<StatusEntry[]> {
  const readings = repositories.slice(0, mostInnerRepositories).map(async (repository) => {
    const { files } = await getGitStatus(repository)
    return files.map((file) => ({ ...file, path: `${relativePath(repository, top)}/${file.path}` }))
  })
  return (await Promise.all(readings.map((reading) => reading.catch(() => [])))).flat()
}
