import type { Context } from 'hono'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { readBytes } from '../http/body'
import { requestDirectory } from '../http/directory'
import { makeHarmless } from '../opencode/proxy'
import type { Room } from '../services'
import { enterSpacePreviews } from './page-previews'

/** These calls are about the user's own machine, whatever folder a window shows. */
const notOfFolders = /^\/api\/(git\/(identities|ssh-keys|host-key)|fs\/home)(\/|$)/
/** OpenCode answers these calls, and each space has its own. */
const ofOpenCode = /^\/api\/fs\/(find$|read\/)/
const passedOnHeaders = [
  'accept',
  'content-type',
  'if-match',
  'if-none-match',
  'range',
  'x-opencode-directory',
  'x-opencode-directory-encoding',
]

/** Calls about files and git in an isolated space are answered there. It comes before the rooms that answer them here. */
export const spaceFilesRoom: Room<'spaces'> = ({ http }, services) => {
  const keeper = services.spaces

  async function answerInSpace({ req }: Context, next: () => Promise<void>): Promise<Response | void> {
    const hasAny = keeper.book.spaces.length + keeper.book.deleted.length > 0
    if (!hasAny || notOfFolders.test(req.path) || ofOpenCode.test(req.path)) return next()
    const id = await findSpace(req.raw)
    if (id === null) return next()
    const space = keeper.running.require(id)
    const headers = new Headers({ 'sec-fetch-site': 'same-origin' })
    for (const name of passedOnHeaders) if (req.header(name)) headers.set(name, req.header(name)!)
    const body = req.method === 'GET' ? undefined : await readBytes(req.raw, 512 * 1024 * 1024)
    const { pathname, search } = new URL(req.url)
    return makeHarmless(await space.askFiles(pathname + search, { method: req.method, headers, body, signal: req.raw.signal }))
  }
  enterSpacePreviews(http, keeper, readNamedPath)
  for (const calls of ['/api/fs/*', '/api/find/*', '/api/git/*']) http.use(calls, answerInSpace)
}

/** A file that is named counts more than the folder that the window shows, unless its name begins there. */
async function findSpace(request: Request): Promise<string | null> {
  const asked = new URL(request.url).searchParams.get('path')
  const named = asked?.startsWith('/') ? asked : await readNamedPath(request)
  return spaceIdOfDirectory(named ?? requestDirectory(request))
}

const longestNaming = 100_000

async function readNamedPath(request: Request): Promise<string | null> {
  const isShort = Number(request.headers.get('content-length') ?? longestNaming) < longestNaming
  if (request.method === 'GET' || !isShort) return null
  const body = (await request
    .clone()
    .json()
    .catch(() => null)) as Record<string, unknown> | null
  const path = body?.path ?? body?.oldPath
  return typeof path === 'string' && path.startsWith('/') ? path : null
}
