/*
 * Answers in bulk which state issues and pull requests are in and which pull request belongs to a
 * local branch. Both questions are grouped by what one host call can cover, then go through a
 * CollectedReads that is keyed by account, repository and item or branch name. Answers are put
 * back by position, so entry n of a result belongs to entry n of the question. Branches take two
 * paths at once, by where they are pushed and by the pull request they were made from, and the
 * second wins where it yields a state. A failure stays with the entries it concerns.
 */
import { instanceKey, type AccountRef, type BindingRead } from '../../../src/contract/source-control'
import type { BranchPulls, BranchPullStatus, ItemState, ItemStates, TrackedItem } from '../../../src/contract/trackers'
import { groupBy } from '../../../src/lib/collections'
import { readBeginning } from '../../git/branches/push-place'
import { readOriginalPulls } from '../../git/branches/strange-work'
import { findCheckout, type Checkout } from '../../git/checkout'
import { HttpFailure } from '../../http/failure'
import type { RepositoryBindings } from '../bindings'
import { findBranchPlace, repositoryKey, type LocalBranchPlace } from './branch-places'
import { CollectedReads, type Held } from './collected-reads'
import type { BranchPullFound, Hosting } from './hosting'

/**
 * An open item can change at any moment, while an ended one rarely does, so an ended state is kept
 * 60 times as long.
 */
const openLife = 60_000
const endedLife = 60 * 60_000

type BranchInFolder = { directory: string | null; branch: string }

/**
 * The instance is part of the key because an account id alone could occur on two hosts.
 */
export const accountKey = (account: AccountRef): string => `${instanceKey(account)} ${account.accountId}`

/** What lists and the sidebar show of many items at once. However many windows ask, the hosts hear each question once. */
export class Statuses {
  /**
   * Null is held as well, so that an item which wasn't found isn't asked for again on each look.
   */
  readonly #items = new CollectedReads<ItemState | null>()
  readonly #branches = new CollectedReads<BranchPullFound[]>()

  constructor(
    private readonly hostingOf: (account: AccountRef) => Hosting,
    private readonly bindings: RepositoryBindings,
  ) {}

  /**
   * Never rejects because of a host: an account that fails leaves null for its items and adds its
   * message to the problem. Equal messages are joined once, and the states keep the length and
   * order of the question.
   */
  async readItems(items: readonly TrackedItem[], isFresh: boolean): Promise<ItemStates> {
    const keyOf = (item: TrackedItem) => `${accountKey(item)} ${repositoryKey(item)} ${item.kind} ${item.number}`
    const problems = new Set<string>()
    const found = new Map<string, ItemState | null>()
    const read = async (own: TrackedItem[]) => {
      // An item asked for twice becomes one key here, and both places are filled from it at the
      // end.
      const byKey = new Map(own.map((item) => [keyOf(item), item]))
      const load = async (keys: string[]) => {
        // States are matched to keys by index, so readStates has to answer in the order it was
        // asked.
        const states = await this.hostingOf(own[0]!).readStates(keys.map((key) => byKey.get(key)!))
        return new Map(keys.map((key, index) => [key, states[index] ?? null]))
      }
      // What isn't there may only be out of sight for this account at the moment.
      const lifeOf = (state: ItemState | null) => (!state || state.state === 'open' ? openLife : endedLife)
      const { held, problem } = await this.#items.read([...byKey.keys()], { load, lifeOf, isFresh })
      held.forEach(({ value }, key) => found.set(key, value))
      if (problem) problems.add(problem)
    }
    await Promise.all(
      [...groupBy(items, accountKey).values()].map((own) => read(own).catch((error: Error) => void problems.add(error.message))),
    )
    return { states: items.map((item) => found.get(keyOf(item)) ?? null), ...(problems.size > 0 && { problem: [...problems].join(' ') }) }
  }

  async readBranches(branches: readonly BranchInFolder[], isFresh: boolean): Promise<BranchPulls> {
    const [{ statuses }, pulls] = await Promise.all([
      this.#findPulls(branches, isFresh),
      Promise.all(branches.map((branch) => this.#findOriginalPull(branch))),
    ])
    // Only branches with an original pull request get an entry, so this list may be shorter than
    // the branches.
    const items = pulls.flatMap((pull) => (pull ? { ...pull.context, kind: 'pull' as const, number: pull.number } : []))
    if (items.length === 0) return { statuses }
    const states = (await this.readItems(items, isFresh)).states.values()
    return {
      statuses: statuses.map((status, index): BranchPullStatus => {
        // The iterator moves on only where there is an original pull request. With pulls of [none,
        // A, none, B] the states are [A, B], taken at indexes 1 and 3. Calling next for the others
        // would shift each state to a wrong branch.
        const [origin, state] = [pulls[index], pulls[index] && states.next().value]
        if (!origin || state?.kind !== 'pull') return status
        const { kind: _kind, ...pull } = state
        // Nothing of it is pushed to a repository that is gone.
        const remote = status.state === 'known' ? status.place.remote : ''
        const place = { context: origin.context, remote, name: pull.head, isOfOthers: true as const }
        return { state: 'known', place, pull, fetchedAt: Date.now() }
      }),
    }
  }

  /** A branch that came with somebody's pull request belongs to that, also when their repository is gone. */
  async #findOriginalPull({ directory, branch }: BranchInFolder) {
    const checkout = directory === null ? null : await findCheckout(directory).catch(() => null)
    const pull = checkout && (await readOriginalPulls(checkout).catch(() => null))?.get(branch)
    if (!pull) return undefined
    const { context, number } = pull
    const binding = await this.bindings.read(checkout).catch(() => null)
    // The account is taken from the binding of the same repository, else from the first on that
    // instance, else it stays the one noted with the pull request.
    const there = binding?.hosted.filter((one) => instanceKey(one) === instanceKey(context))
    // Another account may be in use since then.
    const own = there?.find((one) => repositoryKey(one) === repositoryKey(context)) ?? there?.[0]
    return { context: { ...context, accountId: own?.accountId ?? context.accountId }, number }
  }

  async #findPulls(branches: readonly BranchInFolder[], isFresh: boolean): Promise<BranchPulls> {
    // The maps hold promises, not results. There is no await between the check and the set, so
    // branches that run side by side share one lookup per directory and one binding read per
    // sharedData.
    const checkouts = new Map<string, Promise<Checkout | null>>()
    const bindings = new Map<string, Promise<BindingRead>>()
    const nowhere = { place: null, host: null }
    const places = await Promise.all(
      branches.map(async ({ directory, branch }) => {
        if (directory === null) return nowhere
        if (!checkouts.has(directory))
          checkouts.set(
            directory,
            findCheckout(directory).catch(() => null),
          )
        const checkout = await checkouts.get(directory)
        if (!checkout) return nowhere
        const { sharedData } = checkout
        if (!bindings.has(sharedData)) bindings.set(sharedData, this.bindings.read(checkout))
        // A repository that git can't read must not spoil the answer for the others.
        const found = await bindings
          .get(sharedData)!
          .then((binding) => findBranchPlace(checkout, binding, branch))
          .catch(() => nowhere)
        return found.place ? { place: { ...found.place, checkout, branch } } : found
      }),
    )
    // Uses pulledAs, the name to look for at the host, which can differ from the name shown in the
    // place. Local branches with the same one share an answer.
    const keyOf = ({ context, pulledAs }: LocalBranchPlace) => `${accountKey(context)} ${repositoryKey(context)} ${pulledAs}`
    const answers = new Map<string, Held<BranchPullFound[]> | Error>()
    const read = async (own: LocalBranchPlace[]) => {
      const names = new Map(own.map((place) => [keyOf(place), place.pulledAs]))
      const { context } = own[0]!
      const load = async (keys: string[]) => {
        const pulls = await this.hostingOf(context).findPulls(
          context,
          keys.map((key) => names.get(key)!),
        )
        // A name without pull requests gets an empty list, so that "none" is an answer which can
        // be held too.
        return new Map(keys.map((key) => [key, pulls.filter((pull) => pull.branch === names.get(key))]))
      }
      try {
        const { held } = await this.#branches.read([...names.keys()], { load, lifeOf: () => openLife, isFresh })
        held.forEach((one, key) => answers.set(key, one))
      } catch (error) {
        // The error is noted for each name of this group alone, which lets other repositories
        // still answer.
        for (const key of names.keys()) answers.set(key, error as Error)
      }
    }
    const known = places.flatMap(({ place }) => place ?? [])
    await Promise.all([...groupBy(known, ({ context }) => `${accountKey(context)} ${repositoryKey(context)}`).values()].map(read))
    return {
      statuses: await Promise.all(
        places.map(async (found): Promise<BranchPullStatus> => {
          if (!found.place) return { state: 'unavailable', ...(found.host && { host: found.host }) }
          const { context, remote, name } = found.place
          const answer = answers.get(keyOf(found.place))!
          if (answer instanceof Error) {
            const hasEnded = answer instanceof HttpFailure && answer.fields.code === 'AUTHENTICATION_REQUIRED'
            return { state: 'failed', problem: answer.message, ...(hasEnded && { hasEnded }) }
          }
          return {
            state: 'known',
            place: { context, remote, name },
            fetchedAt: answer.readAt,
            pull: await choosePull(answer.value, found.place),
          }
        }),
      ),
    }
  }
}

/** A name may be used again: then what was merged under it has nothing to do with the branch of today. */
async function choosePull(
  found: readonly BranchPullFound[],
  place: LocalBranchPlace & { checkout: Checkout; branch: string },
): Promise<BranchPullFound['pull'] | null> {
  // An open pull request wins whatever its age. If there is none, each endedAt is a number, which
  // the sort below relies on.
  const open = found.find(({ endedAt }) => endedAt === null)
  if (open || found.length === 0) return open?.pull ?? null
  const [latest] = [...found].sort((one, other) => other.endedAt! - one.endedAt!)
  // Either the followed branch still points at the merged or closed head, or the pull request
  // ended no earlier than the branch began. One closed in 2020 doesn't count for a branch of the
  // same name made today.
  const isItsOwn =
    (place.isFollowed && latest!.pull.headSha === place.tip) || latest!.endedAt! >= (await readBeginning(place.checkout, place.branch)).at
  return isItsOwn ? latest!.pull : null
}
