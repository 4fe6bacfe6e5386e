import { HttpFailure } from '../../http/failure'
import { askGit, missingObjects, tryAskGit } from './run-git'

// A few folders that hold each other again and again are billions of files, in a commit of a kilobyte. Git would fill the memory with them.

/** In letters, of the names of all files and folders. That is about a million of them. */
const usualListing = 2 ** 26

/** By repository and tree: whether it is small enough. */
const known = new Map<string, Promise<boolean>>()
const mostKnown = 10_000

/** To be asked before git compares commits, or writes their files. Each is one, or a range as `git diff` takes it. */
export async function refuseEndless(root: string, ...commits: readonly string[]): Promise<void> {
  const sides = (await Promise.all(commits.map((commit) => listSides(root, commit)))).flat()
  const answers = await Promise.all([...new Set(sides)].map((side) => isReadable(root, side)))
  if (answers.includes(false)) throw refusal()
}

const refusal = () => new HttpFailure(409, 'This commit holds more files than git can work with.', { code: 'too-many-files' })

async function listSides(root: string, range: string): Promise<string[]> {
  const [from = '', to] = range.split(/\.{2,3}/)
  if (to === undefined) return [from]
  return range.includes('...') ? [(await tryAskGit(root, ['merge-base', from, to])).output.trim(), to] : [from, to]
}

async function isReadable(root: string, name: string): Promise<boolean> {
  const args = ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{tree}`]
  const tree = (await tryAskGit(root, args)).output.trim()
  // Whoever asks for what isn't there hears that from git.
  if (!tree) return true
  const key = `${root}\n${tree}`
  if (known.size >= mostKnown) known.clear()
  const answer = known.get(key) ?? isListable(root, tree)
  known.set(key, answer)
  answer.catch(() => known.delete(key))
  return answer
}

async function isListable(root: string, tree: string): Promise<boolean> {
  const fits = async (enough: number) => {
    // Also the folders: there may be no file in them.
    const { output } = await tryAskGit(root, ['ls-tree', '-r', '-t', '-z', '--name-only', tree], { enough })
    return output.length <= enough
  }
  if (await fits(usualListing)) return true
  // Some repositories are that large.
  const { output } = await tryAskGit(root, ['ls-files', '-z'])
  return output.length > usualListing / 2 && fits(output.length * 2)
}

/** Of files and folders, in one commit. */
const mostChanges = 2 ** 21
const deepest = 250

/** A number of changes, and the folders that have changes of their own, each as a pair of trees. */
type Changes = { count: number; folders: string[] }

/**
 * To be asked before git looks at each commit of a range, as `git log` takes it. Both ends may be small, and one in the middle endless.
 * `withMerges`: for those who have git compare merges, too, as by `git log -c`.
 */
export async function refuseEndlessHistory(root: string, range: string, { withMerges = false } = {}): Promise<void> {
  const commits = (await askGit(root, ['rev-list', ...(withMerges ? [] : ['--no-merges']), range, '--'])).split('\n').filter(Boolean)
  if (commits.length === 0) return
  const nothing = (await askGit(root, ['hash-object', '-t', 'tree', '--stdin'], { input: '' })).trim()
  const known = new Map<string, Changes>()
  let unknown = commits
  // Level by level each pair is compared once, however often it comes up.
  for (let depth = 0; unknown.length > 0; depth += 1) {
    if (depth > deepest || known.size > mostChanges) throw refusal()
    const options = ['--stdin', '--root', '-m', '--raw', '--no-abbrev', '--no-renames', '-z']
    const output = await askGit(root, ['diff-tree', ...options], { input: `${unknown.join('\n')}\n` }).catch((error: Error) => {
      // This clone has left older trees with its remote. Git gets them as it comes to them.
      if (error.message.includes(missingObjects)) return null
      throw error
    })
    if (output === null) return
    readChanges(output, nothing, known)
    const folders = new Set(unknown.flatMap((name) => known.get(name)?.folders ?? []))
    unknown = [...folders].filter((pair) => !known.has(pair))
  }
  const sums = new Map<string, number>()
  const sumOf = (name: string): number => {
    const { count, folders } = known.get(name) ?? { count: 0, folders: [] }
    const sum = sums.get(name) ?? folders.reduce((total, folder) => total + sumOf(folder), count)
    sums.set(name, sum)
    return sum
  }
  if (commits.some((commit) => sumOf(commit) > mostChanges)) throw refusal()
}

/** `nothing`: the tree without files. */
function readChanges(output: string, nothing: string, known: Map<string, Changes>): void {
  let changes: Changes = { count: 0, folders: [] }
  const words = output.split('\0')
  for (let at = 0; at < words.length; at += 1) {
    // Git writes the name of a commit as a word of its own, that of a merge for each parent, and that of a pair before its first change.
    const [, name, change = ''] = /^([0-9a-f]+(?: [0-9a-f]+)?)(?:\n(.*))?$/s.exec(words[at]!) ?? [null, null, words[at]]
    if (name) known.set(name, (changes = known.get(name) ?? { count: 0, folders: [] }))
    const [, oldMode, newMode, oldId = '', newId = ''] = /^:(\d+) (\d+) (\w+) (\w+) /.exec(change) ?? []
    if (!oldMode) continue
    changes.count += 1
    const [from, to] = [oldMode === folderMode ? oldId : nothing, newMode === folderMode ? newId : nothing]
    if (from !== to) changes.folders.push(`${from} ${to}`)
    // What follows is its path.
    at += 1
  }
}

const folderMode = '040000'
