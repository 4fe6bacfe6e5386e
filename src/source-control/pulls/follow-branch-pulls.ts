import { useEffect } from 'react'
import { z } from 'zod'
import { branchPlaceSchema, branchPullsSchema, pullStatusSchema, type BranchPullsRequest, type PullStatus } from '../../contract/trackers'
import { checkEndedSignIn, describeSignIns, useKnownHosts } from '../../accounts/accounts-store'
import { isUnderWay, useTransfersStore } from '../../git/network/transfers-store'
import { useI18nStore } from '../../i18n/i18n-store'
import { normalizePath } from '../../lib/paths'
import { registerWebLinkOpener } from '../../markdown/links/open-web-link'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../runtime/browser-storage'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { enterAttachable, type Attachable } from '../../shell/chat/attachables'
import { branchKey, useBranchPulls, type BranchPulls, type KnownPull } from '../../shell/branch-pulls'
import { setSourceControl } from '../../shell/context-panel/rail-facts-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { keepIfSame } from '../../sync/same-content'
import { openItemLink } from '../items/item-links'
import { useReadyLinks } from '../items/use-ready-links'
import { openPicker } from '../picker/open-picker'

/** In milliseconds. So old may an answer be while somebody looks. */
const freshTime = 60_000
/** What was merged or closed rarely comes back, but another branch may get the name of its own. */
const settledTime = 5 * 60_000
/** Views that come together are asked for together. */
const collectingTime = 50
const mostAtOnce = 200

type Branch = BranchPullsRequest['branches'][number]

/** Without one no host would answer. */
let hasAccount = false
let isAsking = false
/** By branch, until when this window need not ask. */
const restsUntil = new Map<string, number>()
/** To be asked for once more, past what the server remembers. */
const changed = new Set<string>()

function listDue(): Branch[] {
  const wanted = new Map(useBranchPulls.getState().wanted.map((branch) => [branchKey(branch), branch]))
  const isDue = (key: string) => changed.has(key) || Date.now() >= (restsUntil.get(key) ?? 0)
  return [...wanted].flatMap(([key, branch]) => (isDue(key) ? branch : [])).slice(0, mostAtOnce)
}

/** One question at a time. What has become due meanwhile follows it. */
async function askForDue(): Promise<void> {
  if (isAsking || !hasAccount || document.visibilityState === 'hidden') return
  const runtime = captureRuntime()
  isAsking = true
  try {
    for (let due = listDue(); due.length > 0 && runtime.isCurrent(); due = listDue()) await ask(due, runtime.isCurrent)
  } finally {
    isAsking = false
  }
}

async function ask(branches: Branch[], isCurrent: () => boolean): Promise<void> {
  const keys = branches.map(branchKey)
  const isFresh = keys.some((key) => changed.has(key))
  for (const key of keys) {
    changed.delete(key)
    restsUntil.set(key, Date.now() + freshTime)
  }
  const body: BranchPullsRequest = { branches, isFresh }
  // What is known stays, and is asked for again in a minute.
  const answer = await callServer('/api/source-control/branch-pulls', branchPullsSchema, { method: 'POST', body }).catch(
    (error: Error) => error,
  )
  if (!isCurrent()) return
  const tell = (problemOf: (index: number) => BranchPulls['problems'][string] | undefined) =>
    useBranchPulls.setState((held) => {
      const [problems, pulls] = [{ ...held.problems }, { ...held.pulls }]
      for (const [index, key] of keys.entries()) {
        const problem = problemOf(index)
        if (problem) problems[key] = problem
        else delete problems[key]
        // The repository lies elsewhere than it did, or nobody may look there any more.
        if (problem?.state === 'unavailable') delete pulls[key]
      }
      return { problems: keepIfSame(held.problems, problems), pulls: keepIfSame(held.pulls, pulls) }
    })
  if (answer instanceof Error) return tell(() => ({ state: 'failed', problem: explainFailure(answer) }))
  tell((index) => {
    const status = answer.statuses[index]
    return status?.state === 'known' ? undefined : status
  })
  if (answer.statuses.some((status) => status.state === 'failed' && status.hasEnded)) checkEndedSignIn()
  const found = answer.statuses.flatMap((status, index): [string, KnownPull][] => {
    const key = keys[index]!
    const isSettled = status.state === 'known' && status.pull !== null && status.pull.state !== 'open'
    if (isSettled) restsUntil.set(key, Date.now() + settledTime)
    return status.state === 'known' ? [[key, { pull: status.pull, place: status.place, fetchedAt: status.fetchedAt }]] : []
  })
  if (found.length > 0) show(found)
}

function show(found: readonly [key: string, known: KnownPull][]): void {
  useBranchPulls.setState(({ pulls }) => {
    const next = { ...pulls }
    for (const [key, known] of found) {
      const held = next[key]
      // An answer that comes late doesn't replace a newer one.
      if (!held || held.fetchedAt <= known.fetchedAt)
        next[key] = { ...known, pull: keepIfSame(held?.pull, known.pull), place: keepIfSame(held?.place, known.place) }
    }
    return { pulls: next }
  })
  save()
}

/** After a push, a merge or another change at the host. Without a folder: all of them. */
export function refreshBranchPulls(directory?: string): void {
  for (const branch of useBranchPulls.getState().wanted) {
    if (directory === undefined || branch.directory === normalizePath(directory)) changed.add(branchKey(branch))
  }
  void askForDue()
}

/** Asks its host now. Null: it has none, or the host can't tell. */
export async function findBranchPull(branch: Branch): Promise<PullStatus | null> {
  const key = branchKey(branch)
  changed.add(key)
  await ask([branch], captureRuntime().isCurrent)
  const { pulls, problems } = useBranchPulls.getState()
  return problems[key] ? null : (pulls[key]?.pull ?? null)
}

/** Another worktree may take the folder of one that is gone, and use the name of its branch for other work. */
function followWorktrees(): () => void {
  return useSessionUiStore.subscribe(({ availableWorktrees }, before) => {
    if (availableWorktrees === before.availableWorktrees) return
    const foldersOf = (worktrees: typeof availableWorktrees) => new Set(worktrees.map(({ path }) => normalizePath(path)))
    const [now, then] = [foldersOf(availableWorktrees), foldersOf(before.availableWorktrees)]
    const others = new Set([...now, ...then].filter((folder) => now.has(folder) !== then.has(folder)))
    if (others.size === 0) return
    const isKept = (key: string) => !others.has(key.slice(0, key.lastIndexOf('\n')))
    for (const key of restsUntil.keys()) if (!isKept(key)) restsUntil.delete(key)
    useBranchPulls.setState(({ pulls }) => ({
      pulls: keepIfSame(pulls, Object.fromEntries(Object.entries(pulls).filter(([key]) => isKept(key)))),
    }))
    save()
    void askForDue()
  })
}

/** A push or pull has ended in their folder. */
function followTransfers(): () => void {
  return useTransfersStore.subscribe(({ transfers }, before) => {
    for (const [directory, shown] of before.transfers) {
      if (isUnderWay(shown) && !isUnderWay(transfers.get(directory))) refreshBranchPulls(directory)
    }
  })
}

// ---- over reloads

const storageKey = 'morvalen.branch-pulls'
const storedPulls = z.record(z.string(), z.object({ pull: pullStatusSchema, place: branchPlaceSchema, fetchedAt: z.number() }))
const storedSchema = z.object({ runtimeKey: z.string(), pulls: storedPulls })
const mostStored = 200

function save(): void {
  const found = Object.entries(useBranchPulls.getState().pulls).filter(([, { pull }]) => pull !== null)
  const newest = found.toSorted(([, one], [, other]) => other.fetchedAt - one.fetchedAt).slice(0, mostStored)
  writeText(storageKey, JSON.stringify({ runtimeKey: getRuntimeKey(), pulls: Object.fromEntries(newest) }))
}

function restore(): void {
  const stored = storedSchema.safeParse(readJson(storageKey))
  if (stored.data?.runtimeKey === getRuntimeKey()) useBranchPulls.setState(({ pulls }) => ({ pulls: { ...stored.data!.pulls, ...pulls } }))
}

// ---- for as long as the window lives

const attachItem: Attachable = { id: 'items', icon: 'git-pull-request', labelKey: 'references.picker.attach', choose: openPicker }

/** Keeps the pull requests current that are on screen. */
export function BranchPullFollower(): null {
  const hosts = useKnownHosts()
  const signIns = hosts && describeSignIns(hosts)
  const own = hosts?.filter(({ accounts }) => accounts.length > 0) ?? []
  const isSignedIn = own.length > 0
  const isOnlyAtGitLab = isSignedIn && own.every(({ provider }) => provider === 'gitlab')
  useReadyLinks(isSignedIn)
  useEffect(() => {
    if (signIns === null) return undefined
    hasAccount = isSignedIn
    setSourceControl(hasAccount)
    useI18nStore.setState({ usual: isOnlyAtGitLab ? { provider: 'gitlab' } : undefined })
    // A user who has just signed in sees more than before.
    restsUntil.clear()
    void askForDue()
    return hasAccount ? enterAttachable(attachItem) : undefined
  }, [signIns, isSignedIn, isOnlyAtGitLab])
  useEffect(() => {
    restore()
    let collecting: ReturnType<typeof setTimeout> | undefined
    const look = () => void askForDue()
    const stopWanted = useBranchPulls.subscribe(({ wanted }, before) => {
      if (wanted.length <= before.wanted.length) return
      clearTimeout(collecting)
      collecting = setTimeout(look, collectingTime)
    })
    const stopTransfers = followTransfers()
    const stopWorktrees = followWorktrees()
    const stopActivity = subscribeAppEvents(({ type }) => type === 'source-control-activity' && refreshBranchPulls())
    const timer = setInterval(look, freshTime / 4)
    const stopped = new AbortController()
    window.addEventListener('focus', look, stopped)
    document.addEventListener('visibilitychange', look, stopped)
    look()
    return () => {
      stopWanted()
      stopTransfers()
      stopWorktrees()
      stopActivity()
      stopped.abort()
      clearTimeout(collecting)
      clearInterval(timer)
    }
  }, [])
  return null
}

registerWebLinkOpener(openItemLink)

registerRuntimeReset('caches', () => {
  changed.clear()
  restsUntil.clear()
  useBranchPulls.setState({ pulls: {}, problems: {} })
  restore()
})
