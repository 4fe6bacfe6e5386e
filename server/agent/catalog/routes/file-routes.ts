import type { FileSystemEntry } from '@opencode/client'
import { z } from 'zod'
import type { RouteGroup } from '../../kernel'
import { listFiles } from '../../tools/files/file-list'
import { located, readQuery } from '../answers'

const findQuery = z.object({
  query: z.string(),
  type: z.enum(['file', 'directory']).optional(),
  limit: z.coerce.number().int().positive().default(100),
})

export const fileRoutes: RouteGroup = (routes, kernel) => {
  routes.get(
    '/api/fs/find',
    located(kernel, async ({ directory }, context) => {
      const { query, type, limit } = readQuery(context, findQuery)
      const files = await listFiles(directory, context.req.raw.signal)
      const entries: FileSystemEntry[] = [
        ...(type === 'directory' ? [] : files.map((path) => ({ path, type: 'file' as const }))),
        ...(type === 'file' ? [] : foldersOf(files).map((path) => ({ path, type: 'directory' as const }))),
      ]
      return rank(entries, query).slice(0, limit)
    }),
  )
}

function foldersOf(files: string[]): string[] {
  const folders = new Set<string>()
  for (const file of files) {
    for (let end = file.lastIndexOf('/'); end > 0; end = file.lastIndexOf('/', end - 1)) folders.add(file.slice(0, end))
  }
  return [...folders].sort()
}

/** Names that begin with the query first, then names and paths that hold it, then those with its letters in order. */
function rank(entries: FileSystemEntry[], query: string): FileSystemEntry[] {
  const wanted = query.trim().toLowerCase()
  return entries
    .map((entry) => ({ entry, path: entry.path, score: score(entry.path.toLowerCase(), wanted) }))
    .filter(({ score }) => score < unrelated)
    .sort((one, other) => one.score - other.score || one.path.length - other.path.length || one.path.localeCompare(other.path))
    .map(({ entry }) => entry)
}

const unrelated = 4

function score(path: string, wanted: string): number {
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (name.startsWith(wanted)) return 0
  if (name.includes(wanted)) return 1
  if (path.includes(wanted)) return 2
  let at = 0
  for (const letter of path) {
    if (letter === wanted[at]) at++
  }
  return at === wanted.length ? 3 : unrelated
}
