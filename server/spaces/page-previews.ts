/*
 * Lets a browser frame show files that lie in an isolated space, in two steps. A POST that names a
 * path in a space gets a grant for one folder; a GET whose address carries that grant then has the
 * file read by the space itself and passes it on under headers set here. Both routes share one
 * table of grants, and both leave paths outside of spaces to the next handler.
 */
import type { Hono } from 'hono'
import { posix } from 'node:path'
import { fileLimits, type PreviewGrantAnswer } from '../../src/contract/files'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { decodeAddress } from '../../src/lib/decode-address'
import { leadLinksOut } from '../../src/lib/still-page'
import { createGrantTable } from '../files/grants'
import { changePage, previewAddress, stillPage } from '../files/preview'
import { answerJson } from '../http/answer-json'
import { callerOf } from '../http/arrival'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import type { SpaceKeeper } from './space-keeper'

/**
 * Twelve hours, in milliseconds.
 */
const grants = createGrantTable(12 * 60 * 60_000)
/**
 * Whatever other headers the answer from the space carries are dropped.
 */
const passedBackHeaders = ['content-type', 'content-length', 'content-range', 'accept-ranges']

// Pages that lie in isolated spaces. They run nothing, whatever was asked for: a script would carry the files of its space past the gate.

export function enterSpacePreviews(http: Hono, keeper: SpaceKeeper, readNamedPath: (request: Request) => Promise<string | null>): void {
  http.post('/api/fs/preview', async ({ req }, next) => {
    const path = await readNamedPath(req.raw)
    const id = spaceIdOfDirectory(path)
    if (path === null || id === null) return next()
    keeper.running.require(id)
    const directory = req.query('directory') ?? ''
    // A page often needs files from beside its own folder. With the directory site, the page
    // site/docs/a.html may also load site/style.css; if the directory is not in the same space,
    // only site/docs is granted.
    const folder = posix.normalize(spaceIdOfDirectory(directory) === id ? directory : posix.dirname(path))
    return answerJson({ grant: grants.issue(folder, callerOf(req.raw).ended).grant } satisfies PreviewGrantAnswer)
  })
}

/** What a preview frame loads. The grant in the address is its only authority. */
export const spacePagesRoom: Room<'spaces'> = ({ http }, { spaces: keeper }) => {
  http.get(`${previewAddress}:grant/*`, async ({ req }, next) => {
    const [grant = '', ...segments] = new URL(req.url).pathname.slice(previewAddress.length).split('/')
    // Decoded first and normalized afterwards, so that a ".." which only shows after decoding is
    // resolved before the path is compared with the granted folder.
    const path = posix.normalize(`/${segments.map(decodeAddress).join('/')}`)
    const id = spaceIdOfDirectory(path)
    if (id === null) return next()
    const folder = grants.find(grant)
    // The slash belongs to the comparison: a grant for /a/site must not open /a/site-old/x.
    if (folder === null || !path.startsWith(`${folder}/`)) throw new HttpFailure(403, 'This preview has expired. Open it again.')
    const headers = { 'sec-fetch-site': 'same-origin', ...(req.header('range') && { range: req.header('range')! }) }
    const space = keeper.running.require(id)
    const answer = await space.askFiles(`/api/fs/raw?${new URLSearchParams({ path })}`, { headers, signal: req.raw.signal })
    const size = answer.headers.get('content-length')
    // Only HTML of a known and limited size is read into memory to have its links changed.
    // Everything else, a page without a content-length included, is streamed through as it comes.
    const isPage = answer.headers.get('content-type')?.startsWith('text/html') && size !== null && Number(size) <= fileLimits.textBytes
    const body = isPage ? changePage(Buffer.from(await answer.arrayBuffer()), leadLinksOut) : answer.body
    // A changed page may have another length than the file, so its own content-length is spread
    // after the one passed back and replaces it.
    return new Response(body, {
      status: answer.status,
      headers: {
        ...Object.fromEntries([...answer.headers].filter(([name]) => passedBackHeaders.includes(name))),
        ...(body instanceof Buffer && { 'content-length': String(body.length) }),
        'access-control-allow-origin': '*',
        'content-security-policy': stillPage,
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      },
    })
  })
}
