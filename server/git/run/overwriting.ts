import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { HttpFailure } from '../../http/failure'
import { findWithheld, hasWithheldParts } from '../worktrees/withheld-parts'
import { refuseEndless, refuseEndlessHistory } from './endless-trees'
import { tryAskGit } from './run-git'

// Git has no copy of the files that it ignores, such as local settings. Yet it writes over them, and over folders of them, when a
// commit brings something of their name. Only a few commands can be told not to.

export type Incoming = {
  /** A commit, all of whose files will be here afterwards. */
  tree: string
  /** Only these of its files are written, or those that differ between two commits, as `git diff` takes them. */
  changes?: readonly string[] | string
  /** Commits that are made anew, one after the other. What one of them brings a later one may take away again. */
  replayed?: string
}

/** To be asked before anything is changed. */
export async function refuseOverwriting(root: string, incoming: Incoming): Promise<void> {
  await refuseHarmful(root, incoming)
  const lost = await findOverwritten(root, incoming)
  if (lost.length === 0) return
  const names = joinNames(lost)
  const [what, it] = lost.length > 1 ? ['files that git ignores', 'them'] : ['a file that git ignores', 'it']
  throw new HttpFailure(
    409,
    `Nothing was changed, because ${what} would be lost: ${names}. Rename ${it} or move ${it} away, then try again.`,
    {
      code: 'ignored-in-the-way',
      names,
    },
  )
}

const mostNames = 5

export function joinNames(paths: readonly string[]): string {
  const names = paths.slice(0, mostNames).map((path) => `"${path}"`)
  return names.join(', ') + (paths.length > mostNames ? ', …' : '')
}

/** What would harm more than single files here. */
export async function refuseHarmful(root: string, incoming: Incoming): Promise<void> {
  await refuseEndless(root, incoming.tree, ...(typeof incoming.changes === 'string' ? [incoming.changes] : []))
  // Git looks which of them the other side has already.
  if (incoming.replayed) await refuseEndlessHistory(root, incoming.replayed.replace('..', '...'))
  await refuseWithheld(root, incoming)
}

/** Of files that both sides have changed git writes what it makes of them, also where they are left out of the checkout. */
async function refuseWithheld(root: string, { tree, replayed, changes = replayed && `HEAD...${tree}` }: Incoming): Promise<void> {
  if (typeof changes !== 'string' || !(await hasWithheldParts(root))) return
  const [from = '', to = ''] = changes.split(/\.{2,3}/)
  const start = changes.includes('...') ? (await tryAskGit(root, ['merge-base', from, to])).output.trim() : from
  const listChanges = async (...args: string[]) => {
    const [command = '', ...range] = args
    const [changed, deleted] = await Promise.all([[], ['--diff-filter=D']].map((filter) => listPaths(root, [command, ...filter, ...range])))
    return { changed: changed ?? [], deleted: deleted ?? [] }
  }
  // What one of several commits brings, a later one may have taken back.
  const listOurs = replayed ? listChanges('log', '--format=', replayed) : listChanges('diff', start, 'HEAD')
  const [theirs, ours] = await Promise.all([listChanges('diff', start, to), listOurs])
  const changedHere = new Set(ours.changed)
  const both = new Set(theirs.changed.filter((path) => changedHere.has(path)))
  // Git may take any new file for the successor of one that the same side has deleted.
  const moved = [theirs, ours].flatMap(({ changed, deleted }) => (deleted.some((path) => both.has(path)) ? changed : []))
  if ((await findWithheld(root, [...both, ...moved])).length > 0) {
    throw new HttpFailure(409, 'This would write files that are left out here, as they could start programs. Allow them first.', {
      code: 'programs-withheld',
    })
  }
}

/** Ignored files and folders that lie where others are to be written. */
export async function findOverwritten(root: string, { tree, changes, replayed }: Incoming): Promise<string[]> {
  const [inTheWay, passing] = await Promise.all([
    findInTheWay(root, tree),
    replayed ? listPaths(root, ['log', '--format=', '--diff-filter=D', replayed]) : null,
  ])
  const more = findPlaces(root, passing ?? [])
  if (!changes || inTheWay.length === 0) return findIgnored(root, [...inTheWay, ...more])
  const written = typeof changes === 'string' ? await listPaths(root, ['diff', '--diff-filter=d', changes]) : changes
  const places = written && new Set(findPlaces(root, written))
  return findIgnored(root, [...inTheWay.filter((place) => !places || places.has(place)), ...more])
}

/** What stands, untracked, where a commit has files. */
async function findInTheWay(root: string, tree: string): Promise<string[]> {
  return findPlaces(root, (await listPaths(root, ['diff-index', '--cached', '--diff-filter=D', tree])) ?? [])
}

/** Null: there is no such commit, or nothing that they have in common. */
async function listPaths(root: string, [command = '', ...args]: string[]): Promise<string[] | null> {
  const { isFine, output } = await tryAskGit(root, [command, '--name-only', '--no-renames', '-z', ...args, '--'])
  return isFine ? output.split('\0').filter(Boolean) : null
}

/** What stands where files are to lie: something of their name, or a file in place of a folder above them. */
export function findPlaces(root: string, paths: readonly string[]): string[] {
  const kinds = new Map<string, 'folder' | 'file' | null>()
  const look = (place: string) => {
    const stats = lstatSync(join(root, place), { throwIfNoEntry: false })
    return stats ? (stats.isDirectory() ? 'folder' : 'file') : null
  }
  const places = new Set<string>()
  for (const path of paths) {
    const parts = path.split('/')
    for (let length = 1; length <= parts.length; length += 1) {
      const place = parts.slice(0, length).join('/')
      if (!kinds.has(place)) kinds.set(place, look(place))
      const kind = kinds.get(place)
      if (kind === 'file' || (kind && length === parts.length)) places.add(place)
      if (kind !== 'folder') break
    }
  }
  return [...places]
}

/** As many as fit into a command line. */
const fewPaths = 200

async function findIgnored(root: string, places: readonly string[]): Promise<string[]> {
  for (let at = 0; at < places.length; at += fewPaths) {
    const some = places.slice(at, at + fewPaths)
    const args = ['status', '--porcelain', '--no-renames', '--untracked-files=all', '--ignored=matching', '-z', '--', ...some]
    const { output } = await tryAskGit(root, args)
    // A folder stands for all that is in it.
    const ignored = output.split('\0').flatMap((line) => (line.startsWith('!! ') ? line.slice(3).replace(/\/$/, '') : []))
    const found = some.filter((place) => ignored.some((path) => `${path}/`.startsWith(`${place}/`) || place.startsWith(`${path}/`)))
    if (found.length > 0) return found
  }
  return []
}
