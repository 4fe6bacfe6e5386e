import { HttpFailure } from '../../http/failure'
import { tryAskGit } from './run-git'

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
  if (answers.includes(false)) {
    throw new HttpFailure(409, 'This commit holds more files than git can work with.', { code: 'too-many-files' })
  }
}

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
