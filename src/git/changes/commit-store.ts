import { z } from 'zod'
import { create } from 'zustand'
import type { GitStatus } from '../../contract/git'
import type { GitFailureCode } from '../../contract/git-changes'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readJson, writeText } from '../../runtime/browser-storage'
import { lastingKey } from '../../runtime/lasting-texts'

// What is typed and what runs belongs to the repository, not to the view: it goes on when another one is shown.

/** `after`: the last commit of that moment. */
export type MessageAfter = { message: string; after: string | null }

type CommitWork = {
  message: string
  /** What a model found worth mentioning beside the message. */
  highlights: readonly string[]
  running: 'commit' | 'generate' | null
  /** With which message a commit was begun. Another window may learn how it ended. */
  sent: MessageAfter | null
  /** The message as a model wrote it. Its changes are most likely gone with another commit, which was made elsewhere, or with all others. */
  written: (MessageAfter & { branch: string; behind: number }) | null
  /** The last commit, while the next one is to take its place, and its message. `aside`: what was written for the next one. */
  amended: { commit: string; message: string; aside?: string } | null
  /** While a merge isn't finished: what was written before, for the next commit. */
  beforeMerge: string | null
  /** Why the last attempt failed, in git's own words, and which files it was to commit. */
  failure: { text: string; code?: GitFailureCode; files: readonly string[] } | null
  /** Says that the last attempt succeeded. */
  success: string | null
}

const nothing: CommitWork = {
  message: '',
  highlights: [],
  running: null,
  sent: null,
  written: null,
  amended: null,
  beforeMerge: null,
  failure: null,
  success: null,
}

const messageAfter = z.object({ message: z.string(), after: z.string().nullable() })
const storageKey = lastingKey('mv.gitCommitMessages.v1')
const mostMessages = 50

const keptFields = ['message', 'amended', 'sent', 'written', 'beforeMerge'] as const
type KeptWork = Pick<CommitWork, (typeof keptFields)[number]>
const noKeptWork: KeptWork = { message: '', amended: null, sent: null, written: null, beforeMerge: null }

/** Mostly the message alone. One for the last commit must not become that of a new one. */
const keptWorkSchema = z.union([
  z.string().transform((message) => ({ ...noKeptWork, message })),
  z.object({
    message: z.string(),
    amended: z.object({ commit: z.string(), message: z.string(), aside: z.string().optional() }).nullable(),
    sent: messageAfter.nullable().default(null),
    written: messageAfter
      .extend({ branch: z.string(), behind: z.number().default(0) })
      .nullable()
      .default(null),
    beforeMerge: z.string().nullable().default(null),
  }),
])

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

// All windows write on the same messages.
globalThis.window?.addEventListener('storage', ({ key: changed }) => {
  if (changed !== storageKey) return
  const kept = new Map(readKeptWorks())
  useCommitStore.setState(({ works }) => {
    const keys = new Set([...Object.keys(works), ...kept.keys()])
    const merge = (key: string): CommitWork => {
      const shared = kept.get(key) ?? noKeptWork
      return { ...nothing, ...works[key], ...shared, ...(!shared.message && { highlights: [] }) }
    }
    return { works: Object.fromEntries([...keys].map((key) => [key, merge(key)])) }
  })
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
  const { message, amended, sent, written, beforeMerge } = work
  const own = { message, amended, sent, written, beforeMerge }
  if (keptFields.every((field) => own[field] === former[field])) return
  // Other windows have messages there that this one doesn't know.
  const others = readKeptWorks().filter(([place]) => place !== key)
  const hasWork = message || amended || beforeMerge !== null
  const kept = [...others, ...(hasWork ? [[key, own] as const] : [])].slice(-mostMessages)
  const isMore = (own: KeptWork) => own.amended || own.sent || own.written || own.beforeMerge !== null
  writeText(storageKey, JSON.stringify(Object.fromEntries(kept.map(([place, own]) => [place, isMore(own) ? own : own.message]))))
}

/** The commit is made: its message ends with it. What was typed meanwhile, or before an amendment, is for the next one. */
export function endSentMessage(key: string): void {
  const { message, sent, amended } = getCommitWork(key)
  if (!sent) return
  const next = message.startsWith(sent.message) ? message.slice(sent.message.length).trimStart() : message
  const later = [amended?.aside, next].filter(Boolean).join('\n\n')
  changeCommitWork(key, { sent: null, written: null, amended: null, highlights: [], failure: null, message: later })
}

/** What somebody has typed themselves stays. */
export function dropOutdatedMessage(key: string, { commit: after, current: branch, behind, files }: GitStatus): void {
  const { message, written, sent, amended } = getCommitWork(key)
  if (!written || sent || amended) return
  const isSame = written.branch === branch && written.after === after
  // Changes go along to another branch, and stay beside what a pull brings. They may be committed later.
  const isCommitted = !isSame && written.branch === branch && written.behind <= behind
  if (isCommitted || files.length === 0)
    changeCommitWork(key, { written: null, highlights: [], ...(message === written.message && { message: '' }) })
  else if (!isSame || written.behind !== behind) changeCommitWork(key, { written: { message: written.message, after, branch, behind } })
}

/** A merge gets a message of its own. What was written for the next commit comes back after it. */
export function keepMessageFromMerge(key: string, isMerge: boolean): void {
  const { message, beforeMerge } = getCommitWork(key)
  if (isMerge && beforeMerge === null) changeCommitWork(key, { message: '', beforeMerge: message })
  if (!isMerge && beforeMerge !== null) {
    // The merge's own comes first: "endSentMessage" may be about to take it away.
    changeCommitWork(key, { message: [message, beforeMerge].filter(Boolean).join('\n\n'), beforeMerge: null })
  }
}
