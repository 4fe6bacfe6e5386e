import { z } from 'zod'
import { create } from 'zustand'
import type { GitFailureCode } from '../../contract/git-changes'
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

/** Mostly the message alone. One for the last commit must not become that of a new one. */
const keptWorkSchema = z.union([
  z.string().transform((message) => ({ message, amended: null })),
  z.object({ message: z.string(), amended: z.object({ commit: z.string(), message: z.string() }) }),
])
type KeptWork = Pick<CommitWork, 'message' | 'amended'>

/** The one that was changed last comes last. */
function readKeptWorks(): [key: string, work: KeptWork][] {
  const stored = z.record(z.string(), z.unknown()).safeParse(readJson(storageKey)).data ?? {}
  return Object.entries(stored).flatMap(([key, value]): [string, KeptWork][] => {
    const { data } = keptWorkSchema.safeParse(value)
    return data ? [[key, data]] : []
  })
}

/** By `commitKey`. */
const useCommitStore = create<{ works: Readonly<Record<string, CommitWork>> }>()(() => {
  return { works: Object.fromEntries(readKeptWorks().map(([key, work]) => [key, { ...nothing, ...work }])) }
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
  const work = { ...former, ...change }
  useCommitStore.setState(({ works }) => ({ works: { ...works, [key]: work } }))
  const { message, amended } = work
  if (message === former.message && amended === former.amended) return
  // Other windows have messages there that this one doesn't know.
  const others = readKeptWorks().filter(([place]) => place !== key)
  const kept = [...others, ...(message || amended ? [[key, { message, amended }] as const] : [])].slice(-mostMessages)
  writeText(storageKey, JSON.stringify(Object.fromEntries(kept.map(([place, own]) => [place, own.amended ? own : own.message]))))
}
