import type { Hono } from 'hono'
import { join } from 'node:path'
import { type ContentSearchAnswer, fileLimits } from '../../../src/contract/files'
import { capitalize } from '../../../src/lib/capitalize'
import { spelled } from '../../../src/lib/fold-text'
import { boundsOf, findCheckout } from '../../git/checkout'
import { startGit } from '../../git/run/start-git'
import { answerJson } from '../../http/answer-json'
import { errorCode, fileCall, refusal } from '../file-failures'
import { writePath } from '../paths'
import { findSearchedFolder } from '../searched-folder'
import type { Workspace } from '../workspace'
import { readLimit } from './find'
import { createGrepReader, matchColor } from './grep-output'

export function enterContentSearch(http: Hono, workspace: Workspace): void {
  http.get(
    '/api/fs/find-in-files',
    fileCall(async (context) => {
      const folder = await findSearchedFolder(workspace, context.req.raw)
      const search: Search = {
        folder,
        query: context.req.query('query') ?? '',
        regex: context.req.query('regex') === 'true',
        includeHidden: context.req.query('includeHidden') === 'true',
        respectGitignore: context.req.query('respectGitignore') !== 'false',
        limit: readLimit(context.req.query('limit'), fileLimits.contentSearchMatches, fileLimits.maxContentSearchMatches),
      }
      return answerJson(await searchContents(search, context.req.raw.signal))
    }),
  )
}

export type Search = {
  folder: string
  query: string
  regex: boolean
  includeHidden: boolean
  respectGitignore: boolean
  limit: number
}

/** Not every git was built with the usual kind of patterns. The others know a simpler one. */
let patternOption = '--perl-regexp'

/** Ends at the limit, at the deadline, or when `signal` tells that nobody waits any more. */
export async function searchContents(
  search: Search,
  signal: AbortSignal,
  time = fileLimits.contentSearchMilliseconds,
): Promise<ContentSearchAnswer> {
  // Lines are searched one by one: none holds a line break.
  if (search.query === '' || /[\n\0]/.test(search.query)) return { matches: [] }
  const answer: ContentSearchAnswer = { matches: [] }
  const bounds = boundsOf(await findCheckout(search.folder).catch(() => null))
  const deadline = AbortSignal.timeout(time)
  const child = startGit(search.folder, 'read', grepArguments(search), {
    settings: grepColors,
    variables: { ...bounds, GIT_LITERAL_PATHSPECS: '0' },
    signal: AbortSignal.any([signal, deadline]),
  })

  let [currentPath, countInFile] = ['', 0]
  const readOutput = createGrepReader(({ path, ...found }) => {
    countInFile = path === currentPath ? countInFile + 1 : 1
    currentPath = path
    if (countInFile > fileLimits.contentSearchMatchesInFile) {
      answer.more = Object.assign(answer.more ?? {}, { [path]: countInFile - fileLimits.contentSearchMatchesInFile })
    } else if (answer.matches.length < search.limit) {
      answer.matches.push({ path: writePath(join(search.folder, path)), relativePath: path, ...found })
    } else if (!answer.stopped) {
      answer.stopped = 'limit'
      child.kill('SIGKILL')
    }
  })
  let complaint = ''
  child.stdout.on('data', readOutput)
  child.stderr.on('data', (text: Buffer) => (complaint = (complaint + text.toString()).slice(0, 10_000)))

  const status = await new Promise<number | null>((resolve, reject) => {
    child.on('error', (error) => {
      if (errorCode(error) === 'ENOENT') reject(refusal('search-unavailable'))
      else if (error.name !== 'AbortError') reject(error)
    })
    child.on('close', resolve)
  })
  if (answer.stopped) return answer
  if (deadline.aborted) return { ...answer, stopped: 'deadline' }
  // 1 means that nothing was found. Complaints about single files that can't be read don't matter.
  const problem = status === 0 || status === 1 ? null : /^fatal: (.*)/m.exec(complaint)?.[1]
  if (problem?.includes('Perl-compatible') && patternOption !== '--extended-regexp') {
    patternOption = '--extended-regexp'
    return searchContents(search, signal, time)
  }
  if (search.regex && problem) throw refusal('invalid-pattern', describePatternError(problem))
  if (status !== 0 && status !== 1 && !signal.aborted) throw new Error(`git grep failed: ${complaint}`)
  return answer
}

const plain = ['context', 'filename', 'function', 'lineNumber', 'column', 'selected', 'separator']
const grepColors = { ...Object.fromEntries(plain.map((slot) => [`color.grep.${slot}`, 'normal'])), 'color.grep.match': matchColor }

function grepArguments({ query, regex, includeHidden, respectGitignore }: Search): string[] {
  const hidden = [':(exclude,glob)**/.*', ':(exclude,glob)**/.*/**']
  // Texts have other quotes than keyboards. Whoever types one of those means it: in code it is a mistake.
  const hasQuote = !regex && /['"]/.test(query)
  const pattern = hasQuote ? query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/['"]/g, alternativesOf) : query
  return [
    'grep',
    ...'--no-index --color=always --null --line-number --no-column --no-full-name -I --no-textconv'.split(' '),
    respectGitignore ? '--exclude-standard' : '--no-exclude-standard',
    regex || hasQuote ? patternOption : '--fixed-strings',
    ...(hasCapital(query, regex) ? [] : ['--ignore-case']),
    '-e',
    pattern,
    '--',
    '.',
    ...(includeHidden ? [] : hidden),
  ]
}

/** No class of letters: without UTF-8 in the system git takes that for single bytes, and "–" has some of them. */
function alternativesOf(quote: string): string {
  const others = Object.keys(spelled).filter((other) => spelled[other] === quote)
  return `(${[quote, ...others].join('|')})`
}

/** "\S" and its like are no capital letters that somebody looks for. */
function hasCapital(query: string, regex: boolean): boolean {
  return /\p{Lu}/u.test(regex ? query.replace(/\\./g, '') : query)
}

/** git writes "-e option, '<pattern>': missing closing parenthesis". */
function describePatternError(problem: string): string {
  return capitalize(problem.slice(problem.lastIndexOf(': ') + 2))
}
