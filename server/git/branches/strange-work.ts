import { z } from 'zod'
import { sourceControlContextSchema } from '../../../src/contract/source-control'
import type { Checkout } from '../checkout'
import { remember } from '../remember'
import { findCommit, readCurrentBranch } from '../repository'
import { runChange } from '../run/change-checkout'
import { tryAskGit } from '../run/run-git'

// A branch that came with the pull request of a stranger stays a stranger's, and so does what is begun from it. Git's settings keep that:
// it goes along when the branch is renamed, and goes with it when it is deleted. What people merge into a branch of their own is theirs.

const strangeWorkSchema = z.object({
  /** The request that it came with. */
  pull: z.object({ context: sourceControlContextSchema, number: z.number() }).optional(),
  /** The branch of a remote from which more of it may come. */
  source: z.string().optional(),
  /** The last commit whose programs the user has allowed. */
  allowed: z.string().optional(),
})
export type StrangeWork = z.output<typeof strangeWorkSchema>

/** Of all branches and remotes, by the beginning of the setting's name. */
async function readNotes(root: string): Promise<Map<string, StrangeWork>> {
  const { output } = await tryAskGit(root, ['config', '--null', '--get-regexp', String.raw`^(branch|remote)\..*\.strangework$`])
  const notes = output.split('\0').flatMap((entry) => {
    const [, place, text = ''] = /^(.+)\.strangework\n(.*)$/s.exec(entry) ?? []
    return place ? [[place, readNote(text)] as const] : []
  })
  return new Map(notes)
}

/** Somebody may have written into the settings. It is strange work all the same. */
function readNote(text: string): StrangeWork {
  try {
    return strangeWorkSchema.parse(JSON.parse(text))
  } catch {
    return {}
  }
}

/** For a branch that was begun from such work. It may get a request of its own. */
export async function noteBegunFrom(root: string, branch: string, { source, allowed }: StrangeWork): Promise<void> {
  await noteStrangeWork(root, branch, { source, allowed })
}

export async function noteStrangeWork(root: string, branch: string, work: StrangeWork): Promise<void> {
  await runChange(root, ['config', `branch.${branch}.strangeWork`, JSON.stringify(work)])
}

/** For a remote that only strangers push to. */
export async function noteStrangeRemote(root: string, remote: string): Promise<void> {
  await runChange(root, ['config', `remote.${remote}.strangeWork`, '{}'])
}

/** Lists of many branches ask. */
const rememberNotes = (checkout: Checkout) => remember(checkout, 'strange work', () => readNotes(checkout.root))

/** The pull requests that branches of a repository came with. */
export async function readOriginalPulls(checkout: Checkout): Promise<ReadonlyMap<string, NonNullable<StrangeWork['pull']>>> {
  const notes = [...(await rememberNotes(checkout))]
  return new Map(notes.flatMap(([place, { pull }]) => (pull ? [[place.replace(/^branch\./, ''), pull] as const] : [])))
}

/** Whether only strangers push to a remote. */
export async function isStrangeRemote(checkout: Checkout, remote: string): Promise<boolean> {
  return (await rememberNotes(checkout)).has(`remote.${remote}`)
}

/** `start`: whatever a branch can begin at, or a checkout can be switched to. Null: it is the user's own, or the project's. */
export async function findStrangeWork(root: string, start: string): Promise<StrangeWork | null> {
  const notes = await readNotes(root)
  const work = notes.size > 0 ? await findNote(root, notes, start) : null
  if (!work?.source || work.allowed) return work
  // The user has seen the same work in another branch.
  return { ...work, allowed: [...notes.values()].find(({ source, allowed }) => allowed && source === work.source)?.allowed }
}

async function findNote(root: string, notes: ReadonlyMap<string, StrangeWork>, start: string): Promise<StrangeWork | null> {
  const remotes = [...notes.keys()].flatMap((place) => /^remote\.(.+)$/.exec(place)?.[1] ?? [])
  const noteOf = (ref: string) => {
    const branch = /^refs\/heads\/(.+)$/.exec(ref)?.[1]
    if (branch) return notes.get(`branch.${branch}`) ?? null
    const known = [...notes.values()].find(({ source }) => source === ref)
    return known ?? (remotes.some((remote) => ref.startsWith(`refs/remotes/${remote}/`)) ? { source: ref } : null)
  }
  const named = await tryAskGit(root, ['rev-parse', '--symbolic-full-name', '--verify', '--quiet', '--end-of-options', start])
  const ref = named.output.trim()
  if (ref.startsWith('refs/heads/')) return findSource(root, ref, noteOf(ref))
  if (ref.startsWith('refs/remotes/')) return noteOf(ref)
  // A commit alone belongs to those whose branches have it.
  const commit = await findCommit(root, start)
  if (!commit) return null
  const { output } = await tryAskGit(root, ['for-each-ref', '--format=%(refname)', `--contains=${commit}`, 'refs/heads', 'refs/remotes'])
  const holders = output.split('\n').filter(Boolean).map(noteOf)
  if (holders.length > 0) return holders.includes(null) ? null : holders[0]!
  // No branch has it, as a stash, or the state of a checkout that was kept. Then it goes by what it was made on.
  const args = ['rev-list', '--first-parent', commit, '--not', '--branches', '--remotes']
  const first = (await tryAskGit(root, args)).output.trim().split('\n').at(-1)
  return first ? findNote(root, notes, `${first}^`) : null
}

/** Git tells the branches that follow a remote when that gets another name, but not these notes. */
async function findSource(root: string, branch: string, work: StrangeWork | null): Promise<StrangeWork | null> {
  if (!work?.source || (await findCommit(root, work.source))) return work
  const followed = (await tryAskGit(root, ['for-each-ref', '--format=%(upstream)', branch])).output.trim()
  return followed ? { ...work, source: followed } : work
}

/** Whether the user has allowed all that a commit has from the stranger. What was committed here since then is the user's own. */
export async function isAllowed(root: string, { allowed, source }: StrangeWork, commit: string): Promise<boolean> {
  if (!allowed) return false
  // The stranger may have taken commits back since they came here.
  const former = source
    ? (await tryAskGit(root, ['log', '--walk-reflogs', '--format=%H', source, '--'])).output.split('\n').filter(Boolean)
    : []
  const shared = source
    ? (await tryAskGit(root, ['merge-base', '--all', commit, source, ...new Set(former)])).output.split('\n').filter(Boolean)
    : []
  const unseen = await tryAskGit(root, ['rev-list', '--max-count=1', ...(shared.length > 0 ? shared : [commit]), `^${allowed}`, '--'])
  return unseen.isFine && unseen.output === ''
}

/** The user has seen what this commit would start, and what its branch would bring with it. */
export async function noteAllowed(root: string, start: string): Promise<void> {
  const [branch, work, commit] = await Promise.all([readCurrentBranch(root), findStrangeWork(root, 'HEAD'), findCommit(root, start)])
  if (branch !== 'HEAD' && work && commit) await noteStrangeWork(root, branch, { ...work, allowed: commit })
}
