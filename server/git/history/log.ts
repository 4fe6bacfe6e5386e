import type { GitLog } from '../../../src/contract/git'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { findCommit, readCurrentBranch } from '../repository'
import { askGit } from '../run/run-git'

type LogRequest = { maxCount: number; from?: string; to?: string }

/** In letters. Nobody reads more in a list, and a few commits with a megabyte each would stop the window. */
const longestSubject = 1_000
const longestBody = 20_000

export function cutSubject(text: string): string {
  return text.slice(0, longestSubject)
}

const format = ['%H', '%P', '%an', '%aI', '%D', '%s', '%b'].join('%x00')

export async function readLog({ root }: Checkout, { maxCount, from, to }: LogRequest): Promise<GitLog> {
  const head = await findCommit(root, 'HEAD')
  // A branch without commits has a name, too.
  if (!head && (!to || to === `refs/heads/${await readCurrentBranch(root)}`)) return { all: [] }
  const end = await requireCommit(root, to ?? 'HEAD')
  const limits = from ? [`^${await requireCommit(root, from)}`] : []
  const output = await askGit(root, ['log', '-z', '--date-order', `--max-count=${maxCount}`, `--format=${format}`, end, ...limits])
  const words = output.split('\0')
  const all: GitLog['all'] = []
  for (let at = 0; at + 6 < words.length; at += 7) {
    const [hash = '', parents = '', author_name = '', date = '', refs = '', message = '', body = ''] = words.slice(at, at + 7)
    all.push({
      hash,
      message: cutSubject(message),
      body: body.slice(0, longestBody).trim(),
      author_name: cutSubject(author_name),
      date,
      refs,
      parents: parents.split(' ').filter(Boolean),
    })
  }
  return { all }
}

/** An unknown name is never "no commits": others delete what has none. */
export async function requireCommit(root: string, name: string): Promise<string> {
  const commit = await findCommit(root, name)
  if (!commit) throw new HttpFailure(404, `"${name}" stands for no commit.`, { code: 'REF_NOT_FOUND' })
  return commit
}
