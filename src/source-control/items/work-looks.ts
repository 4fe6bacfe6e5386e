/*
 * Turns the works linked to a session into icon, colour, state text and title, sorted by urgency.
 * Works with an `item` get their state from `useItemStates`; Linear issues are asked one by one,
 * and the answers go into a store by address, from which the hook reads them. The store and
 * `askedAt` are shared by all callers, so an issue shown in two places isn't asked about twice
 * within the interval.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { loadLinearOnce, useLinearStore } from '../../accounts/linear-workspaces'
import type { LinearState } from '../../contract/linear'
import type { Translate } from '../../i18n/translate'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { type ShownWork, workIcons } from '../../sessions/metadata/linked-work'
import type { IconName } from '../../ui/icons/icon'
import { readLinearIssue } from '../linear/linear-issues'
import { looks } from '../linear/linear-looks'
import { findLinearWorkspace, readLinearLink } from './item-links'
import { lookOfState } from './item-looks'
import { useItemStates } from './item-states'

/** In milliseconds. Linear is asked about each issue by itself. */
const linearInterval = 5 * 60_000

/** By address. */
const useLinearStates = create<Readonly<Record<string, LinearState>>>()(() => ({}))
/**
 * Noted before the answer comes, so a request under way or a failed one also holds off the next.
 */
const askedAt = new Map<string, number>()

async function askLinear(address: string): Promise<void> {
  const link = readLinearLink(address)
  const workspace = link && findLinearWorkspace(link.urlKey)
  // An address without a known workspace returns before a time is noted, so it can be asked as
  // soon as its workspace is there.
  if (!workspace || Date.now() - (askedAt.get(address) ?? -Infinity) < linearInterval) return
  const runtime = captureRuntime()
  askedAt.set(address, Date.now())
  // What is known stays.
  const issue = await readLinearIssue(workspace.id, link.identifier).catch(() => null)
  // An answer that comes after a switch of runtime would bring back what the reset below cleared.
  if (issue && runtime.isCurrent()) useLinearStates.setState({ [address]: issue.state })
}

export type WorkLook = {
  work: ShownWork
  icon: IconName
  color: string
  /** Empty: nobody knows how it stands. */
  state(t: Translate): string
  /** The host may have another one by now. */
  title: string
}

const linearUrgency: Record<LinearState['type'], number> = {
  started: 0,
  triage: 1,
  unstarted: 1,
  backlog: 2,
  completed: 3,
  canceled: 3,
  duplicate: 3,
}

/** What a session is about and how that stands by now, what needs somebody first. */
export function useWorkLooks(works: readonly ShownWork[]): readonly WorkLook[] {
  const asked = works.filter(({ item }) => item)
  const states = useItemStates(asked.flatMap(({ item }) => item ?? []))
  const linear = works.filter(({ kind }) => kind === 'linear').map(({ url }) => url)
  const linearStates = useLinearStates(useShallow((all) => linear.map((url) => all[url])))
  // A string compares by content, so a new array with the same addresses doesn't restart the
  // timer.
  const question = linear.join('\n')
  const isKnown = useLinearStore(({ status }) => status !== null)
  useEffect(() => {
    if (!question) return undefined
    // Only they tell whom to ask.
    if (!isKnown) return void loadLinearOnce()
    const ask = () => {
      for (const url of document.hidden ? [] : question.split('\n')) void askLinear(url)
    }
    ask()
    const timer = setInterval(ask, linearInterval)
    return () => clearInterval(timer)
  }, [question, isKnown])
  const found = works.map((work): WorkLook & { urgency: number } => {
    const plain = { work, icon: workIcons[work.kind], color: '', state: () => '', title: work.title, urgency: 1 }
    // A work that isn't in the list has index -1, which reads as `undefined` and leads on to the
    // next case.
    const ofLinear = linearStates[linear.indexOf(work.url)]
    if (ofLinear) return { ...plain, color: looks[ofLinear.type].color, state: () => ofLinear.name, urgency: linearUrgency[ofLinear.type] }
    const state = states[asked.indexOf(work)]
    if (!state) return plain
    const { icon, color, labelKey } = lookOfState(state)
    return { ...plain, icon, color, state: (t) => t(labelKey), title: state.title, urgency: state.state === 'open' ? 0 : 3 }
  })
  // The sort is stable, so works of the same urgency keep their given order. An open item (0) goes
  // before a work of unknown state (1), and that before an item in another state (3).
  return found.toSorted((one, other) => one.urgency - other.urgency)
}

registerRuntimeReset('caches', () => {
  askedAt.clear()
  // `true` replaces the whole record; without it the empty object would be merged in and the old
  // states would stay.
  useLinearStates.setState({}, true)
})
