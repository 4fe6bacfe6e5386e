import { create } from 'zustand'
import type { GitFailureCode } from '../../contract/git-changes'
import { isRecord } from '../../lib/is-record'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readJson, writeText } from '../../sessions/browser-storage'

// What is typed and what runs belongs to the repository, not to the view: it goes on when another one is shown.

type CommitWork = {
  message: string
  /** What a model found worth mentioning beside the message. */
  highlights: readonly string[]
  running: 'commit' | 'generate' | null
  /** The last commit, while the next one is to take its place, and its message. */
  amended: { commit: string; message: string } | null
  /** Why the last attempt failed, in git's own words. */
  failure: { text: string; code?: GitFailureCode } | null
  /** Says that the last attempt succeeded. */
  success: string | null
}

const nothing: CommitWork = { message: '', highlights: [], running: null, amended: null, failure: null, success: null }

const storageKey = 'mv.gitCommitMessages.v1'
const mostMessages = 50

/** The one that was changed last comes last. */
function readMessages(): [key: string, message: string][] {
  const stored = readJson(storageKey)
  return Object.entries(isRecord(stored) ? stored : {}).filter((entry): entry is [string, string] => typeof entry[1] === 'string')
}

/** By `commitKey`. */
const useCommitStore = create<{ works: Readonly<Record<string, CommitWork>> }>()(() => {
  return { works: Object.fromEntries(readMessages().map(([key, message]) => [key, { ...nothing, message }])) }
})

/** Stands for the repository's folder on the server of this moment. */
export function commitKey(directory: string): string {
  return `${getRuntimeKey()} ${normalizePath(directory)}`
}

export function useCommitWork(directory: string): CommitWork {
  return useCommitStore(({ works }) => works[commitKey(directory)] ?? nothing)
}

export function getCommitWork(key: string): CommitWork {
  return useCommitStore.getState().works[key] ?? nothing
}

export function changeCommitWork(key: string, change: Partial<CommitWork>): void {
  const former = getCommitWork(key)
  useCommitStore.setState(({ works }) => ({ works: { ...works, [key]: { ...former, ...change } } }))
  const { message } = change
  if (message === undefined || message === former.message) return
  // Other windows have messages there that this one doesn't know.
  const others = readMessages().filter(([place]) => place !== key)
  writeText(storageKey, JSON.stringify(Object.fromEntries([...others, ...(message ? [[key, message]] : [])].slice(-mostMessages))))
}
