import { useEffect } from 'react'
import { z } from 'zod'
import { branchPullsSchema, pullStatusSchema, type BranchPullsRequest } from '../../contract/trackers'
import { checkEndedSignIn, describeSignIns, useKnownHosts } from '../../accounts/accounts-store'
import { isUnderWay, useTransfersStore } from '../../git/network/transfers-store'
import { useI18nStore } from '../../i18n/i18n-store'
import { normalizePath } from '../../lib/paths'
import { registerWebLinkOpener } from '../../markdown/links/link-policy'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../sessions/browser-storage'
import { enterAttachable, type Attachable } from '../../shell/chat/attachables'
import { branchKey, useBranchPulls, type KnownPull } from '../../shell/branch-pulls'
import { useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { keepIfSame } from '../../sync/same-content'
import { openItemLink } from '../items/item-links'
import { openPicker } from '../picker/open-picker'

/** In milliseconds. So old may an answer be while somebody looks. */
const freshTime = 60_000
/** What was merged or closed rarely comes back, and a folder without a host rarely gets one. */
const settledTime = 60 * 60_000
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
  const call = { method: 'POST', body, failure: 'Failed to read the pull requests' }
  // What is known stays, and is asked for again in a minute.
  const answer = await callServer('/api/source-control/branch-pulls', branchPullsSchema, call).catch((error: Error) => error)
  if (!isCurrent()) return
  const tell = (problemOf: (index: number) => string | undefined) => useBranchPulls.setState(({ problems: held }) => {
    const problems = { ...held }
    for (const [index, key] of keys.entries()) {
      const problem = problemOf(index)
      if (problem) problems[key] = problem
      else delete problems[key]
    }
    return { problems: keepIfSame(held, problems) }
  })
  if (answer instanceof Error) return tell(() => answer.message)
  tell((index) => {
    const status = answer.statuses[index]
    return status?.state === 'failed' ? status.problem : undefined
  })
  if (answer.statuses.some((status) => status.state === 'failed' && status.hasEnded)) checkEndedSignIn()
  const found = answer.statuses.flatMap((status, index): [string, KnownPull][] => {
    const key = keys[index]!
    const isSettled = status.state === 'unavailable' || (status.state === 'known' && status.pull !== null && status.pull.state !== 'open')
    if (isSettled) restsUntil.set(key, Date.now() + settledTime)
    return status.state === 'known' ? [[key, { pull: status.pull, fetchedAt: status.fetchedAt }]] : []
  })
  if (found.length > 0) show(found)
}

function show(found: readonly [key: string, known: KnownPull][]): void {
  useBranchPulls.setState(({ pulls }) => {
    const next = { ...pulls }
    for (const [key, known] of found) {
      const held = next[key]
      // An answer that comes late doesn't replace a newer one.
      if (!held || held.fetchedAt <= known.fetchedAt) next[key] = { ...known, pull: keepIfSame(held?.pull, known.pull) }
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
const storedPulls = z.record(z.string(), z.object({ pull: pullStatusSchema, fetchedAt: z.number() }))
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
  useEffect(() => {
    if (signIns === null) return undefined
    hasAccount = isSignedIn
    useRailFacts.setState({ hasSourceControl: hasAccount })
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
    const stopActivity = subscribeAppEvents(({ type }) => type === 'source-control-activity' && refreshBranchPulls())
    const timer = setInterval(look, freshTime / 4)
    const stopped = new AbortController()
    window.addEventListener('focus', look, stopped)
    document.addEventListener('visibilitychange', look, stopped)
    look()
    return () => {
      stopWanted()
      stopTransfers()
      stopActivity()
      stopped.abort()
      clearTimeout(collecting)
      clearInterval(timer)
    }
  }, [])
  return null
}

registerWebLinkOpener(openItemLink)

registerRuntimeReset('pull-request-status', () => {
  changed.clear()
  restsUntil.clear()
  useBranchPulls.setState({ pulls: {}, problems: {} })
  restore()
})
