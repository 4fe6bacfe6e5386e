import { create } from 'zustand'
import { parentDirectory } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { requestGitRefresh } from '../../sync/events/git-refresh'
import { getFilesApi } from '../../kit/files/files-api'
import { sameFileEntries, toTreeNodes, type TreeFolder } from './tree-rows'

// The folders that trees have listed. They outlive the views, so that a tree shows at once what it last showed.

/** One workspace, with or without what git ignores. */
export type TreeScope = { root: string; respectGitignore: boolean }

type Folders = ReadonlyMap<string, TreeFolder>

export const useFolderListings = create<{ trees: ReadonlyMap<string, Folders> }>()(() => ({ trees: new Map() }))

/** Workspaces whose folders are kept. */
const mostTrees = 6
/** A tree that opens again lists all its open folders: the server has others to serve. */
const mostAtOnce = 4

const noFolders: Folders = new Map()

function keyOf({ root, respectGitignore }: TreeScope): string {
  return JSON.stringify([getRuntimeKey(), root, respectGitignore])
}

export function selectFolders(scope: TreeScope): (state: { trees: ReadonlyMap<string, Folders> }) => Folders {
  const key = keyOf(scope)
  return ({ trees }) => trees.get(key) ?? noFolders
}

export function getFolders(scope: TreeScope): Folders {
  return selectFolders(scope)(useFolderListings.getState())
}

// ---- listing

type Listing = { isOutdated: boolean; done: Promise<void> }

const listings = new Map<string, Listing>()
const waiting: (() => void)[] = []
let running = 0

/**
 * Lists a folder. Whoever asks while that is under way shares the answer; with `isChanged` it is listed once more, because the answer
 * on its way may be older than the change. Never fails: the folder then says why.
 */
export function listFolder(scope: TreeScope, path: string, { isChanged = false } = {}): Promise<void> {
  const key = `${keyOf(scope)}\0${path}`
  const known = listings.get(key)
  if (known) {
    known.isOutdated ||= isChanged
    return known.done
  }
  const listing: Listing = { isOutdated: false, done: Promise.resolve() }
  listings.set(key, listing)
  listing.done = inTurn(async () => {
    do {
      listing.isOutdated = false
      await list(scope, path)
    } while (listing.isOutdated)
  }).finally(() => listings.delete(key))
  return listing.done
}

/** After somebody has changed files here: git sees the change as well. When it is done, the next key finds the new rows. */
export async function showChanges(scope: TreeScope, ...folders: string[]): Promise<void> {
  requestGitRefresh({ directory: scope.root })
  await Promise.all(folders.map((folder) => listFolder(scope, folder, { isChanged: true })))
  takeOver()
}

async function inTurn(work: () => Promise<void>): Promise<void> {
  if (running >= mostAtOnce) await new Promise<void>((start) => waiting.push(start))
  running += 1
  try {
    await work()
  } finally {
    running -= 1
    // Whoever opens a folder now waits for none of the many that a new window lists.
    waiting.pop()?.()
  }
}

async function list(scope: TreeScope, path: string): Promise<void> {
  const runtime = captureRuntime()
  const key = keyOf(scope)
  const files = getFilesApi()
  if (!files) return
  try {
    const { entries, unusableNames, mtimeMs } = await files.listDirectory(path, { respectGitignore: scope.respectGitignore })
    if (runtime.isCurrent()) put(key, path, { nodes: toTreeNodes(entries), unusableNames, mtimeMs })
  } catch (error) {
    if (!runtime.isCurrent()) return
    const isMissing = isFileSystemError(error) && error.reason === 'not-found'
    put(key, path, isMissing ? { nodes: [], isMissing } : { error: describeFailure(error) ?? '' })
    // The row of a missing folder goes with the next listing of the folder above.
    if (isMissing && path !== scope.root) void listFolder(scope, parentDirectory(path) ?? scope.root, { isChanged: true })
  }
}

// ---- taking over what was listed

type Change = { key: string; path: string; folder: Partial<TreeFolder> }

/** Many answers that arrive together draw the tree once. */
let arrived: Change[] = []
const collectingTime = 20

function put(key: string, path: string, folder: Partial<TreeFolder>): void {
  if (arrived.length === 0) setTimeout(takeOver, collectingTime)
  arrived.push({ key, path, folder })
}

function takeOver(): void {
  const changes = arrived
  arrived = []
  useFolderListings.setState(({ trees }) => {
    const changed = new Map<string, Map<string, TreeFolder>>()
    for (const { key, path, folder } of changes) {
      const folders = changed.get(key) ?? new Map(trees.get(key))
      const held = folders.get(path)?.nodes ?? []
      const nodes = folder.nodes ?? held
      folders.set(path, { ...folder, nodes: sameFileEntries(held, nodes) ? held : nodes })
      changed.set(key, folders)
    }
    // The one used last stands last.
    const others = [...trees].filter(([key]) => !changed.has(key))
    return { trees: new Map([...others, ...changed].slice(-mostTrees)) }
  })
}
