import type { Checkout } from '../checkout'
import { askGit, tryAskGit } from '../run/run-git'

export type Wanted = { text?: string; path?: string; line?: number }

/** Changes are looked through only so far back: git has to compare all files of each commit for that. */
const comparedCommits = 5_000

/** Those of the commits that are wanted, in the same order. */
export async function findCommits({ root }: Checkout, hashes: string[], { text, path, line }: Wanted): Promise<string[]> {
  const found = path ? await findLineCommits(root, path, line ?? 1) : text ? await findText(root, hashes, text) : hashes
  const wanted = new Set(found)
  return hashes.filter((hash) => wanted.has(hash) || (text && /^[\da-f]{4,}$/i.test(text) && hash.startsWith(text.toLowerCase())))
}

/** In a message, in the name or address of an author, or in a line that was added or removed. */
async function findText(root: string, hashes: string[], text: string): Promise<string[]> {
  const ask = async (count: number, ...filter: string[]) => {
    const args = ['log', '--no-walk=unsorted', '--stdin', '--format=%H', '--fixed-strings', ...filter]
    return (await askGit(root, args, { input: hashes.slice(0, count).join('\n') })).split('\n')
  }
  const answers = [ask(Infinity, '--regexp-ignore-case', `--grep=${text}`), ask(Infinity, '--regexp-ignore-case', `--author=${text}`)]
  return (await Promise.all([...answers, ask(comparedCommits, '--no-patch', `-S${text}`)])).flat()
}

/** All that have changed this line of the file on the disk. One that isn't committed yet has none. */
async function findLineCommits(root: string, path: string, line: number): Promise<string[]> {
  const { output } = await tryAskGit(root, ['blame', '--porcelain', '-L', `${line},${line}`, '--', path])
  const [, hash, formerLine] = /^([\da-f]{40,}) (\d+)/.exec(output) ?? []
  const [, formerPath] = /^filename (.+)$/m.exec(output) ?? []
  if (!hash || !formerPath || /^0+$/.test(hash)) return []
  return (await askGit(root, ['log', '--no-patch', '--format=%H', `-L${formerLine},${formerLine}:${formerPath}`, hash])).split('\n')
}
