import { groupBy } from '../../../src/lib/collections'
import { ApiError } from '../http/errors'

type Part = { number: number; path: string }

/**
 * Guides through a change whose parts a prompt lists: a chapter for each top folder, a stop for each file. Null: the prompt wants
 * something else. A changed file named "walkthrough-output-exhausted.txt", for instance, shows what that failure looks like.
 */
export function writeTour(prompt: string): string | null {
  if (!prompt.includes('"chapters"')) return null
  const parts = Array.from(prompt.matchAll(/^=== (\d+): (.+?)(?: \(formerly .+\))?$/gm), ([, number, path = '']): Part => ({
    number: Number(number),
    path,
  }))
  if (parts.length === 0) return null
  const failure = parts.flatMap(({ path }) => /(?:^|\/)walkthrough-([\w-]+)\.txt$/.exec(path)?.[1] ?? [])[0]
  if (failure === 'context-too-small')
    throw new ApiError('InvalidRequestError', 'The prompt is longer than the context window of this model.')
  if (failure === 'structured-output-unsupported') return 'I would rather tell you about it in my own words.'

  const chapters = Array.from(
    groupBy(parts, ({ path }) => (path.includes('/') ? path.slice(0, path.indexOf('/')) : '')),
    ([folder, inFolder]) => ({
      title: folder ? `Changes in ${folder}` : 'Files at the top',
      icon: folder ? 'path' : 'doc',
      stops: Array.from(
        groupBy(inFolder, ({ path }) => path),
        ([path, hunks]) => ({
          title: path.slice(path.lastIndexOf('/') + 1),
          prose: `Here \`${path}\` changes in ${hunks.length === 1 ? 'one place' : `${hunks.length} places`}. What that means only a language model could tell.`,
          importance: /test/.test(path) ? 'context' : 'normal',
          hunks: hunks.map(({ number }) => number),
        }),
      ),
    }),
  )
  const answer = JSON.stringify({ focus: 'A demonstration of a tour through changes.', chapters })
  return failure === 'output-exhausted' ? answer.slice(0, answer.length / 2) : answer
}
