import { readdir, readFile, stat } from 'node:fs/promises'
import type { FileSystemEntry } from '@opencode-ai/client'
import { z } from 'zod'
import { ApiError } from '../../http/errors'
import type { RouteGroup } from '../../kernel'
import { listFiles } from '../../tools/files/file-list'
import { locateInProject } from '../../tools/files/project-path'
import { located, readQuery } from '../answers'

const findQuery = z.object({
  query: z.string(),
  type: z.enum(['file', 'directory']).optional(),
  limit: z.coerce.number().int().positive().default(100),
})

const readPath = '/api/fs/read/'

export const fileRoutes: RouteGroup = (routes, kernel) => {
  routes.get(`${readPath}*`, async (context) => {
    const { directory } = await kernel.locationOf(context.req.raw)
    const file = await find(directory, decodePath(new URL(context.req.url).pathname.slice(readPath.length)), 'file')
    const headers = { 'content-type': 'application/octet-stream', 'x-content-type-options': 'nosniff' }
    return new Response(new Uint8Array(await readFile(file)), { headers })
  })

  routes.get('/api/fs/list', located(kernel, async ({ directory }, context): Promise<FileSystemEntry[]> => {
    const path = (context.req.query('path') ?? '').replace(/^\.?\/+|\/+$/g, '')
    const entries = await readdir(await find(directory, path || '.', 'directory'), { withFileTypes: true })
    return entries
      .filter((entry) => entry.isFile() || entry.isDirectory())
      .map((entry): FileSystemEntry => ({
        path: path ? `${path}/${entry.name}` : entry.name,
        type: entry.isDirectory() ? 'directory' : 'file',
      }))
      .sort((one, other) => one.type.localeCompare(other.type) || one.path.localeCompare(other.path))
  }))

  routes.get('/api/fs/find', located(kernel, async ({ directory }, context) => {
    const { query, type, limit } = readQuery(context, findQuery)
    const files = await listFiles(directory, context.req.raw.signal)
    const entries: FileSystemEntry[] = [
      ...(type === 'directory' ? [] : files.map((path) => ({ path, type: 'file' as const }))),
      ...(type === 'file' ? [] : foldersOf(files).map((path) => ({ path, type: 'directory' as const }))),
    ]
    return rank(entries, query).slice(0, limit)
  }))
}

async function find(directory: string, path: string, kind: 'file' | 'directory'): Promise<string> {
  const place = await locateInProject(directory, path)
  if (!place.inside) throw new ApiError('InvalidRequestError', `${path} lies outside of the requested folder.`, { field: 'path' })
  const entry = await stat(place.absolute).catch(() => null)
  const isWanted = kind === 'file' ? entry?.isFile() : entry?.isDirectory()
  if (!isWanted) throw new ApiError('InvalidRequestError', `There is no ${kind === 'file' ? 'file' : 'folder'} ${path}.`, { field: 'path' })
  return place.absolute
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    throw new ApiError('InvalidRequestError', 'The path is not encoded correctly.', { field: 'path' })
  }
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
