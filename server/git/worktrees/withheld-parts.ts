import { createHash } from 'node:crypto'
import { dirname, join, relative, resolve } from 'node:path'
import type { WithheldParts } from '../../../src/contract/git-worktrees'
import { isBelow, resolveLinks, writePath } from '../../files/paths'
import { readRegularFile } from '../../storage/regular-file'
import { findCheckout } from '../checkout'
import { findCommit, listWorktrees } from '../repository'
import { withoutHooks } from '../run/change-checkout'
import { refuseEndless, refuseEndlessHistory } from '../run/endless-trees'
import { askGit, runGit, tryAskGit, tryGit } from '../run/run-git'

// A checkout can start programs by its mere files: OpenCode runs the plugins and servers that a folder names, git its hooks. Of a
// stranger's work these files are left out until the user has seen them. For git they are not missing, and no commit removes them.

/** Files, folders, or links that lead to either. For the disks of a Mac the long "ſ" is an "s". */
const ofAgent = ['.opencode', 'opencode.json', 'opencode.jsonc', 'opencode.j\u017fon', 'opencode.j\u017fonc']

const namesPrograms = String.raw`^(core\.hookspath|include(if\..*)?\.path|(filter|merge)\..*\.(clean|smudge|process|driver))$`

/**
 * The settings may have git look for programs among the files of the repository: its hooks, the scripts of filters, or further settings.
 * Answers the folders and files that those are, from the top of the repository. Whoever only asks git is told of no hooks at all, and a
 * checkout with withheld parts has none: so the main one is asked.
 */
async function findProgramPlaces(path: string): Promise<string[]> {
  const root = (await listWorktrees(path))[0]?.path ?? path
  const { output } = await tryGit(root, ['config', '--null', '--type=path', '--get-regexp', namesPrograms])
  const named = [...output.matchAll(/([^\0\n]+)\n([^\0]*)\0/g)].flatMap(([, key = '', value = '']) => {
    // The hooks in a folder like ".husky/_" start those beside it.
    if (key === 'core.hookspath') return resolve(root, value.replace(/[/\\]_$/, ''))
    if (key.startsWith('include')) return resolve(root, '.git', value)
    const words = value.split(/[\s"']+/).filter((word) => /^[\w./-]*[./][\w./-]*$/.test(word))
    // A script starts others that lie beside it.
    return words.flatMap((word) => [resolve(root, word), resolve(root, dirname(word))])
  })
  // Many name them by their whole paths, which may lead there by a link.
  const places = await Promise.all(named.map(async (place) => [place, await resolveLinks(place).catch(() => place)]))
  const inside = [...new Set(places.flat())].filter((place) => isBelow(place, root))
  return inside.filter((place) => !inside.some((other) => isBelow(place, other))).map((place) => writePath(relative(root, place)))
}

const mark = 'morvalen.isWithheld'

/** Of this one checkout. */
const settings = {
  // Also the hooks of the user take their commands from files of the checkout.
  'core.hooksPath': '/dev/null',
  // Else a merge may move new files into a folder that is left out, and writes them there.
  'merge.directoryRenames': 'false',
  [mark]: 'true',
}

/** Before the first file is there. */
export async function withholdParts(path: string): Promise<void> {
  const places = (await findProgramPlaces(path)).map((place) => `/${place}`)
  const folders = places.flatMap((place) => [...place.matchAll(/(?<=.)\//g)].map(({ index }) => place.slice(0, index)))
  // What stands in place of a folder on the way, such as a link, could lead to others.
  const onTheWay = folders.flatMap((folder) => [`!${folder}`, `${folder}/`])
  const patterns = ['/*', ...onTheWay, ...[...ofAgent, ...places].map((pattern) => `!${pattern}`)]
  await runGit(path, ['sparse-checkout', 'set', '--no-cone', ...patterns])
  for (const [name, value] of Object.entries(settings)) await runGit(path, ['config', '--worktree', name, value])
}

/** Settings for a command that writes many files: a filter whose script is not there yet must not keep them away. */
export async function readOptionalFilters(path: string): Promise<Record<string, string>> {
  const { output } = await tryAskGit(path, ['config', '--null', '--name-only', '--get-regexp', String.raw`^filter\..*\.required$`])
  const filters = output.split('\0').filter(Boolean)
  return Object.fromEntries(filters.map((name) => [name, 'false']))
}

/** `folder`: any in the checkout. */
export async function hasWithheldParts(folder: string): Promise<boolean> {
  const checkout = await findCheckout(folder).catch(() => null)
  // Everything that writes files here asks, so no program is started for it.
  const settings = checkout && (await readRegularFile(join(checkout.ownData, 'config.worktree')).then(String, () => ''))
  return settings !== null && settings.includes(`${mark.split('.')[1]} = true`)
}

/** Which of these files would be withheld here. On many disks small and capital letters are the same. */
export async function findWithheld(path: string, files: readonly string[]): Promise<string[]> {
  if (files.length === 0) return []
  const places = (await findProgramPlaces(path)).map((place) => place.toLowerCase())
  return files.filter((file) => {
    const name = file.toLowerCase()
    const isOnTheWay = places.some((place) => `${name}/`.startsWith(`${place}/`) || place.startsWith(`${name}/`))
    return isOnTheWay || name.split('/').some((part) => ofAgent.includes(part))
  })
}

/** What a checkout would start besides its files: the commands of the project's setup, and the names of the variables that they get. */
export type StartedBesides = Pick<WithheldParts, 'commands' | 'variables'>

export async function listWithheld(path: string, besides: StartedBesides): Promise<WithheldParts> {
  // The lines of files that git doesn't write begin with an "S".
  const marked = (await askGit(path, ['ls-files', '-t', '-s', '-z'])).split('\0').filter((line) => line.startsWith('S '))
  const [start, end] = await Promise.all([findCommit(path, 'main-worktree/HEAD'), findCommit(path, 'HEAD')])
  return describeParts([...marked, ...(start && end ? await listPassing(path, start, end) : [])], besides)
}

/**
 * What a single commit on the way has, and perhaps not the last one. Whoever looks at that commit, or rebases and stops there, has it on
 * the disk.
 */
async function listPassing(path: string, start: string, end: string): Promise<string[]> {
  // Where nothing is committed yet, it begins with a mere tree.
  const range = (await findCommit(path, start)) ? `${start}..${end}` : end
  await refuseEndlessHistory(path, range, { withMerges: true })
  const options = ['--format=', '--name-only', '-c', '--no-renames', '--diff-filter=d', '-z']
  const { output } = await tryAskGit(path, ['log', ...options, range, '--'])
  const files = await findWithheld(path, [...new Set(output.split('\0').filter(Boolean))])
  return files.map((file) => `${end}\t${file}`)
}

/** The same for a checkout that has all of its files, and would get these from other commits. */
export async function listIncoming(path: string, range: string, besides: StartedBesides): Promise<WithheldParts> {
  await refuseEndless(path, range)
  const output = await askGit(path, ['diff', '--raw', '--no-abbrev', '--no-renames', '--diff-filter=d', '-z', range, '--'])
  const changes = new Map([...output.matchAll(/:(\d+ \d+ \w+ \w+) \w\0([^\0]+)\0/g)].map(([, change = '', file = '']) => [file, change]))
  const files = await findWithheld(path, [...changes.keys()])
  const [start = '', end = ''] = range.split(/\.{2,3}/)
  const lines = [...files.map((file) => `${changes.get(file)}\t${file}`), ...(await listPassing(path, start, end))]
  return describeParts(lines, besides)
}

/** `lines`: what git says of each file, which names its content. */
function describeParts(lines: readonly string[], besides: StartedBesides): WithheldParts {
  const digest = createHash('sha256')
    .update(JSON.stringify([besides.commands, besides.variables, lines]))
    .digest('base64url')
  return { ...besides, digest, files: [...new Set(lines.map((line) => line.slice(line.indexOf('\t') + 1)))] }
}

export async function bringWithheld(path: string): Promise<void> {
  await runGit(path, [...withoutHooks, 'sparse-checkout', 'disable'], { settings: await readOptionalFilters(path) })
  for (const name of Object.keys(settings)) await tryGit(path, ['config', '--worktree', '--unset', name])
}
