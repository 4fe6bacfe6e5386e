import { statSync } from 'node:fs'
import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { HttpFailure } from '../../http/failure'
import { follow } from '../../processes/run-program'
import { untilAborted } from '../../processes/until-aborted'
import { readRegularFile } from '../../storage/regular-file'
import type { Checkout } from '../checkout'
import { startQuestion } from './start-git'

// Git compares files after it has sent them through the filters that the configuration names, and those are programs.
// Git has no switch for all such programs: each has to be taken back by its name.
//
// A branch can also ask for a submodule to be left out of all comparisons, and then move it to another commit. Only what has
// changed in its folder may stay hidden.

type Settings = Readonly<Record<string, string>>

/** By the top of the checkout. */
const known = new Map<string, { stamp: string; settings: Settings }>()
const mostKnown = 1_000

/** After each change of the index several questions come at once. They need the same answer. */
const underWay = new Map<string, { stamp: string; answer: Promise<Settings> }>()

/** Settings that take back the filters of this repository and of those inside it, and show all its submodules. The user's own ones stay. */
export async function withoutFilters(checkout: Checkout | null, signal?: AbortSignal): Promise<Settings> {
  if (!checkout) return {}
  const { root } = checkout
  const stamp = stampOf(checkout)
  const remembered = known.get(root)
  if (remembered?.stamp === stamp) return remembered.settings
  const shared = underWay.get(root)
  // Whoever has asked first may be gone by now, and has ended it.
  const settings = shared?.stamp === stamp && (await untilAborted(shared.answer, signal).catch(() => null))
  if (settings) return settings
  signal?.throwIfAborted()
  const answer = readAndRemember(checkout, stamp, signal)
  underWay.set(root, { stamp, answer })
  return answer.finally(() => underWay.get(root)?.answer === answer && underWay.delete(root))
}

async function readAndRemember(checkout: Checkout, stamp: string, signal?: AbortSignal): Promise<Settings> {
  const { root } = checkout
  const { settings, mayChangeUnseen, namesWorkingTree } = await readFilters([root], signal)
  if (namesWorkingTree) await refuseOtherFolder(checkout, signal)
  if (known.size >= mostKnown) known.clear()
  if (mayChangeUnseen) known.delete(root)
  else known.set(root, { stamp, settings })
  return settings
}

/** A repository can name any folder for its files, such as the user's home: there git would take them from, and write them. */
async function refuseOtherFolder({ root }: Checkout, signal?: AbortSignal): Promise<void> {
  // Only git can say whether it heeds that name: in a further worktree it depends on yet another setting.
  const { code, output } = await follow(startQuestion(root, ['rev-parse', '--show-toplevel']), root, { signal })
  if (code === null) throw endedEarly()
  const named = output.replace(/\n$/, '') || root
  const place = await realpath(named).catch(() => named)
  if (place === root) return
  throw new HttpFailure(
    409,
    `The configuration of this repository says that its files lie in another folder, ${place}. To work with those that are here, remove “core.worktree” from it.`,
  )
}

const endedEarly = () => new HttpFailure(500, 'Git was ended before it could answer.')

type Filters = { settings: Settings; mayChangeUnseen: boolean; /** The first checkout does. */ namesWorkingTree: boolean }

/** The same for these checkouts together, read anew. */
export async function readFilters(roots: readonly string[], signal?: AbortSignal): Promise<Filters> {
  const values: Value[] = []
  const checkouts = new Set<string>()
  let areRead = true
  for (const root of roots) areRead = (await readValues(root, values, checkouts, signal)) && areRead
  // Neither the files that a configuration includes nor inner repositories are part of the stamp, nor whose repositories the user trusts.
  const mayChangeUnseen = !areRead || checkouts.size > 1 || values.some(({ isOwn, key }) => isOwn && key.startsWith('include'))
  const namesWorkingTree = values.some(({ root, isOwn, key }) => root === roots[0] && isOwn && key === 'core.worktree')
  return { settings: takeBack(values), mayChangeUnseen, namesWorkingTree }
}

/** Without waiting: this stands before every comparison, and other questions to git would start theirs meanwhile. */
function stampOf({ root, ownData, sharedData }: Checkout): string {
  const files = [join(sharedData, 'config'), join(ownData, 'config.worktree'), join(ownData, 'index'), join(root, '.gitmodules')]
  return files
    .map((file) => {
      try {
        const found = statSync(file, { bigint: true, throwIfNoEntry: false })
        return found && `${found.ino} ${found.size} ${found.mtimeNs} ${found.ctimeNs}`
      } catch {
        // Git has better words for what it may not read.
        return null
      }
    })
    .join()
}

/** `isOwn`: the repository says so, not the user. */
type Value = { root: string; isOwn: boolean; key: string; value: string }

/** Answers whether git reads this repository at all. Of another user's it tells nothing until that is trusted. */
async function readValues(root: string, values: Value[], checkouts: Set<string>, signal?: AbortSignal): Promise<boolean> {
  checkouts.add(root)
  const ask = async (args: string[], input?: string) => {
    const result = await follow(startQuestion(root, args, { input }), root, { signal })
    // A filter that it had no time to name would run.
    if (result.code === null) throw endedEarly()
    return result
  }
  const [{ output: configuration }, { output: files, isFine }] = await Promise.all([
    ask(['config', '-z', '--show-scope', '--get-regexp', '^(filter|lfs\\.extension|include|includeif)\\.|^core\\.worktree$']),
    ask(['ls-files', '-z', '--stage']),
  ])
  for (const [, scope, key = '', value = ''] of configuration.matchAll(/([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g)) {
    values.push({ root, isOwn: scope !== 'system' && scope !== 'global', key, value })
  }
  const hasModules = submodulePaths(files).length > 0
  const modules = hasModules ? await readRegularFile(join(root, '.gitmodules')).then(String, () => '') : ''
  if (/ignore/i.test(modules)) {
    const hidden = await ask(['config', '-z', '--name-only', '--file', '-', '--get-regexp', '^submodule\\..*\\.ignore$', '^all$'], modules)
    values.push(
      ...hidden.output
        .split('\0')
        .filter(Boolean)
        .map((key) => ({ root, isOwn: true, key, value: 'dirty' })),
    )
  }
  for (const inner of await innerCheckouts(root, files)) if (!checkouts.has(inner)) await readValues(inner, values, checkouts, signal)
  return isFine
}

/** To compare a repository inside another one, git starts itself there, with the same settings. `files`: what `ls-files -z --stage` says. */
export async function innerCheckouts(root: string, files: string): Promise<string[]> {
  const found = submodulePaths(files).map(async (path) => {
    const inner = await realpath(join(root, path)).catch(() => null)
    return inner && (await lstat(join(inner, '.git')).catch(() => null)) ? inner : []
  })
  return (await Promise.all(found)).flat()
}

/** Out of the same words of git. */
export function submodulePaths(files: string): string[] {
  return [...files.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g)].map(([, path = '']) => path)
}

function takeBack(values: Value[]): Settings {
  const filters = values.filter(({ key }) => key.startsWith('filter.'))
  // The usual filter for large files starts further programs that a repository names for it.
  const isExtended = values.some(({ isOwn, key }) => isOwn && key.startsWith('lfs.extension.'))
  const users = new Map(filters.filter(({ isOwn }) => !isOwn && !isExtended).map(({ key, value }) => [key, value]))
  const taken = filters.filter(({ isOwn }) => isOwn || isExtended)
  const modules = values.filter(({ key }) => key.startsWith('submodule.'))
  return Object.fromEntries([
    ...taken.map(({ key }) => [key, users.get(key) ?? (key.endsWith('.required') ? 'false' : '')]),
    ...modules.map(({ key, value }) => [key, value]),
  ])
}
