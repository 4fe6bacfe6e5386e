/*
 * Answers two searches by file name: a ranked one for typed words, and an exact one that tells
 * whether a name is unique. Both take their candidates from the shared file list, which may be out
 * of date, and so look on disk before they answer.
 */
import type { Hono } from 'hono'
import { basename, join } from 'node:path'
import { fileLimits, type FilesByNameAnswer } from '../../../src/contract/files'
import { answerJson } from '../../http/answer-json'
import { fileCall } from '../file-failures'
import { writePath } from '../paths'
import { findSearchedFolder } from '../searched-folder'
import type { Workspace } from '../workspace'
import { firstExisting, isHidden, listFiles } from './file-index'
import { rankPaths } from './rank-paths'

const mostHits = 1_000

export function enterFindCalls(http: Hono, workspace: Workspace): void {
  http.get(
    '/api/find/file',
    fileCall(async (context) => {
      const folder = await findSearchedFolder(workspace, context.req.raw)
      const query = context.req.query('query') ?? ''
      const limit = readLimit(context.req.query('limit'), fileLimits.fileSearchHits, mostHits)
      if (query.trim() === '') return answerJson([])
      const includeHidden = context.req.query('includeHidden') === 'true'
      const respectGitignore = context.req.query('respectGitignore') !== 'false'
      const { files, trackedHidden } = await listFiles(folder, { includeHidden, respectGitignore })
      // A tracked `.github/ci.yml` stays in even when hidden files are not wanted; an untracked
      // `.env` drops out.
      const wanted = includeHidden ? files : files.filter((path) => !isHidden(path) || trackedHidden.has(path))
      // Ranking comes first, so that files are looked up from the best hit down, and no further
      // than the limit needs.
      return answerJson(await firstExisting(folder, rankPaths(wanted, query), limit))
    }),
  )

  http.get(
    '/api/fs/find-by-name',
    fileCall(async (context) => {
      const folder = await findSearchedFolder(workspace, context.req.raw)
      const name = context.req.query('name') ?? ''
      const isBareName = name !== '' && !/[/\\]|\.\./.test(name)
      // Hidden files on the list are not filtered out here, so `.gitignore` can be found by its
      // name.
      const files = isBareName ? (await listFiles(folder)).files.filter((path) => basename(path) === name) : []
      // One hit means that the name is unique. Two are enough to know that it is not.
      const paths = (await firstExisting(folder, files, 2)).map((path) => writePath(join(folder, path)))
      return answerJson({ paths } satisfies FilesByNameAnswer)
    }),
  )
}

/**
 * With `most` at 1000, "2.7" gives 2 and "5000" gives 1000. Missing values, "abc", "-3" and "0.5",
 * which rounds down to 0, give `usual`.
 */
export function readLimit(value: string | undefined, usual: number, most: number): number {
  const limit = Math.floor(Number(value))
  return value && limit > 0 ? Math.min(limit, most) : usual
}
