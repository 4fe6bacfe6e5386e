import type { Hono } from 'hono'
import { isUtf8 } from 'node:buffer'
import { stat } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import { fileLimits, fileTag, type PreviewGrantAnswer, previewRequestSchema, type PreviewStateAnswer } from '../../src/contract/files'
import { leadLinksOut, leadToTop } from '../../src/lib/still-page'
import { answerJson } from '../http/answer-json'
import { callerOf } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { findInWorkspace } from './access'
import { beginPage, passingStorage } from './begin-page'
import { fileCall, refusal } from './file-failures'
import { previewGrants, stillPreviewGrants } from './grants'
import { isBelow, isSameOrBelow, readPath, resolveLinks, writePath } from './paths'
import { readMediaType } from './reading'
import { type OpenFile, openRegularFile, refuseUnlessRegular, serveFile } from './serve-file'
import type { Workspace } from './workspace'

export const previewAddress = '/api/fs/preview/'

const runningPage = 'sandbox allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads'
/** Lets a page run nothing, and load only what lies beside it. */
export const stillPage = [
  'sandbox allow-popups allow-popups-to-escape-sandbox',
  "default-src 'self' data: 'unsafe-inline'",
  "script-src 'none'",
  "base-uri 'self'",
  "form-action 'none'",
].join('; ')

const mostFollowed = 1000

type Frame = {
  /** The page that was asked for. */
  file: string
  /** The one that somebody has opened there last. Safari doesn't tell of it. */
  page?: { address: string; place: string }
  /** What is opened from then on may be one of them. */
  hasInnerPages?: boolean
  /** What it has asked for: the tag that each file had, or null where there was none. */
  parts: Map<string, string | null>
}
const frames = new Map<string, Frame>()

async function readTag(place: string): Promise<string | null> {
  return stat(place).then(fileTag, () => null)
}

async function follow(frame: Frame | undefined, place: string): Promise<void> {
  if (frame && frame.parts.size < mostFollowed) frame.parts.set(place, await readTag(place))
}

/** Asks for a grant: the preview frame has no authority of its own. */
export function enterPreviewCalls(http: Hono, workspace: Workspace): void {
  http.post(
    '/api/fs/preview',
    fileCall(async (context) => {
      const { path, still, after } = await readBody(context.req.raw, previewRequestSchema)
      const file = await findInWorkspace(workspace, readPath(path))
      refuseUnlessRegular(await stat(file))
      const named = context.req.query('directory')
      const folder = named ? await findInWorkspace(workspace, readPath(named)) : dirname(file)
      if (!isBelow(file, folder)) throw refusal('outside-workspace')
      const { grant } = (still ? stillPreviewGrants : previewGrants).issue(folder, callerOf(context.req.raw).ended)
      const left = frames.get(after ?? '')?.page
      const page = left && (await readTag(left.place)) !== null ? left : undefined
      for (const known of frames.keys()) if (!previewGrants.find(known) && !stillPreviewGrants.find(known)) frames.delete(known)
      frames.set(grant, { file, page, parts: new Map() })
      return answerJson({ grant, page: page?.address } satisfies PreviewGrantAnswer)
    }),
  )
  http.get('/api/fs/preview', async ({ req }) => {
    const frame = frames.get(req.query('grant') ?? '')
    // Since a restart nothing is known of it, and its links lead nowhere.
    if (!frame) return answerJson({ isChanged: true } satisfies PreviewStateAnswer)
    const changes = await Promise.all([...frame.parts].map(async ([place, tag]) => place !== frame.file && (await readTag(place)) !== tag))
    return answerJson({ isChanged: changes.includes(true) } satisfies PreviewStateAnswer)
  })
}

/** What a preview frame loads. The grant in the address is its only authority. */
export function enterPreviewFiles(http: Hono): void {
  http.get(
    `${previewAddress}:grant/*`,
    fileCall(async (context) => {
      const { pathname, search } = new URL(context.req.url)
      const [grant = '', ...segments] = pathname.slice(previewAddress.length).split('/').map(decodeSegment)
      const runningFolder = previewGrants.find(grant)
      const folder = runningFolder ?? stillPreviewGrants.find(grant)
      if (folder === null) throw new HttpFailure(403, 'This preview has expired. Open it again.')

      const [named = '', ...fromTop] = segments.join('/').split(topOfSite)
      const start = readPath(/^[a-z]:\//i.test(named) ? named : `/${named}`)
      // Of a folder, sites show the page that is named so.
      const page = named.endsWith('/') ? join(start, 'index.html') : start
      const frame = frames.get(grant)
      const { path, top } =
        fromTop.length > 0
          ? await findFromTop(await resolveLinks(start), folder, fromTop.join('/'), frame)
          : { path: page, top: dirname(page) }
      const place = await resolveLinks(path)
      if (!isBelow(place, folder) || isHidden(relative(folder, place)) || isHidden(basename(path))) throw refusal('not-found')
      // What a script of the page fetches is a part of one, and stays as it is. Only browsers that open a page ask for this type.
      const isOpened = context.req.header('accept')?.includes('application/xhtml+xml')
      // What is downloaded leaves the page where it is.
      const isPressed = context.req.header('sec-fetch-user') && context.req.header('sec-fetch-dest') !== 'document'
      if (frame && !frame.hasInnerPages && isPressed && /\.html?$/i.test(place)) {
        frame.page = { address: pathname.slice(previewAddress.length + grant.length) + search, place }
      }
      await follow(frame, place)
      const file = await openRegularFile(place)
      const type = await readMediaType(file, basename(path))
      const isStill = runningFolder === null
      const headers = {
        'content-type': type,
        'access-control-allow-origin': '*',
        'content-security-policy': isStill ? stillPage : runningPage,
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      }
      const isPage = type.startsWith('text/html') && file.stats.size <= fileLimits.textBytes
      if (!isPage) return serveFile(context.req.raw, file, headers)
      // Pages also write their addresses between these signs.
      const above = writePath(top).split('/').filter(Boolean).map(encodeURIComponent).join('/').replaceAll("'", '%27')
      return servePage(file, headers, (text) => {
        if (frame && /<i?frame\b(?![^>]*\ssrc\s*=\s*["']?(?:https?:)?\/\/)/i.test(text)) frame.hasInnerPages = true
        const page = leadLinksOut(leadToTop(text, `${previewAddress}${grant}/${above}${topOfSite}`))
        // In UTF-16 each letter has two bytes, and ours would break the page.
        const isWide = /^(?:\xff\xfe|\xfe\xff)/.test(page)
        return isStill || !isOpened || isWide ? page : beginPage(page, passingStorage)
      })
    }),
  )
}

/** What a page says of itself gives way to what comes with it. */
const namedEncoding = /<meta\s[^>]*?charset\s*=\s*["']?([\w-]+)/i

async function servePage({ handle }: OpenFile, headers: Record<string, string>, change: (page: string) => string): Promise<Response> {
  try {
    const content = await handle.readFile()
    const named = isUtf8(content) ? undefined : namedEncoding.exec(content.toString('latin1', 0, 1024))?.[1]
    const answer = new Response(changePage(content, change), { headers })
    if (named) answer.headers.set('content-type', `text/html; charset=${named}`)
    return answer
  } finally {
    await handle.close()
  }
}

/** Read as single bytes, so that every encoding stays as it is. */
export function changePage(content: Buffer, change: (page: string) => string): Buffer<ArrayBuffer> {
  return Buffer.from(change(content.toString('latin1')), 'latin1')
}

/** Stands between the folder of a page and an address that begins at the top of its site. */
const topOfSite = '//'

/**
 * Such an address would leave the preview. Which folder is the top nobody has said: the nearest one in which there is such a file. The page
 * that is found goes on with that one, as most folders have an "index.html" of their own.
 */
async function findFromTop(start: string, folder: string, path: string, frame?: Frame): Promise<{ path: string; top: string }> {
  const name = path === '' || path.endsWith('/') ? `${path}index.html` : path
  for (let top = start; isSameOrBelow(top, folder); top = dirname(top)) {
    const place = join(top, name)
    const stats = await stat(place).catch(() => null)
    if (stats?.isFile()) return { path: place, top }
    await follow(frame, place)
  }
  throw refusal('not-found')
}

/** An encoded slash is no part of a name. */
function decodeSegment(segment: string): string {
  try {
    const name = decodeURIComponent(segment)
    if (!/[/\\\0]/.test(name)) return name
  } catch {
    // Not percent-encoded text.
  }
  throw refusal('not-found')
}

function isHidden(path: string): boolean {
  return path.split(sep).some((name) => name.startsWith('.'))
}
