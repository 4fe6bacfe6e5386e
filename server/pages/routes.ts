import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { pageHostPath } from '../../src/contract/agent-tools'
import { extensionHostPath } from '../../src/contract/extensions'
import { pageServerMeta } from '../../src/contract/meant-server'
import { longestAppName } from '../../src/contract/settings'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { extensionHostHeaders, ownPageHeaders, pageHostHeaders } from './content-policy'
import { findProviderLogo } from './provider-logos'
import { answerWithContent, answerWithFile } from './static-file'

const oneYear = 'public, max-age=31536000, immutable'
const askEachTime = 'no-cache'
const pack = promisify(gzip)

/** Of the documents that stand around pages of others. */
const hostHeaders: Record<string, (page: string, address: URL) => Record<string, string>> = {
  [pageHostPath]: pageHostHeaders,
  [extensionHostPath]: extensionHostHeaders,
}

/** The built pages with all they load, the fonts of the installed font packages, and the logos of providers. */
export const pagesRoom: Room = ({ http }, services) => {
  const { environment } = services
  http.get('/npm/*', async (context) => {
    const path = findFont(context.req.path)
    const headers = { 'access-control-allow-origin': '*', 'cache-control': 'public, max-age=604800' }
    return (path && (await answerWithFile(path, context.req.raw, headers))) || noSuchFile()
  })

  http.get('/logos/:file{[^/]+\\.svg}', async (context) => {
    const path = findProviderLogo(context.req.param('file').replace(/\.svg$/, ''))
    return (path && (await answerWithFile(path, context.req.raw, { 'cache-control': 'public, max-age=604800' }))) || noSuchFile()
  })

  const folder = environment.pagesDirectory
  if (folder === null) return

  const readPage = (name: string) => readFile(join(folder, name), 'utf8').catch(() => noSuchFile())
  const headersOf = (name: string, page: string, request: Request) => {
    const policy = (hostHeaders[`/${name}`] ?? ownPageHeaders)(page, new URL(request.url))
    return { 'cache-control': askEachTime, 'referrer-policy': 'same-origin', ...policy }
  }
  const answerWithPage = async (name: string, request: Request) => {
    const headers = headersOf(name, await readPage(name), request)
    return (await answerWithFile(join(folder, name), request, headers)) ?? noSuchFile()
  }
  /** The page has to know whose drafts it may show before it can ask anybody. */
  const answerWithApplication = async (request: Request) => {
    const page = await readPage('index.html')
    const ids = services.listServerIds().join(' ')
    const named = Buffer.from(page.replace('</head>', `<meta name="${pageServerMeta}" content="${ids}" /></head>`))
    const isPacked = /\bgzip\b/.test(request.headers.get('accept-encoding') ?? '')
    const file = isPacked ? { content: new Uint8Array(await pack(named)), encoding: 'gzip' } : { content: new Uint8Array(named) }
    return answerWithContent(file, 'index.html', request, headersOf('index.html', page, request))
  }

  // A small window of the desktop shell is the same page, which sees by its address that it shows one chat.
  for (const path of ['/', '/mini-chat.html']) http.get(path, (context) => answerWithApplication(context.req.raw))
  http.get('/:name{[\\w-]+\\.html}', (context) => answerWithPage(context.req.param('name'), context.req.raw))

  // Names below /assets carry a hash of their content.
  http.get('/assets/:name{\\w[\\w.~-]*}', async (context) => {
    const path = join(folder, 'assets', context.req.param('name'))
    return (await answerWithFile(path, context.req.raw, { 'cache-control': oneYear })) ?? noSuchFile()
  })
  http.get('/manifest.webmanifest', async ({ req }, next) => {
    const name = req.query('name')?.trim().slice(0, longestAppName)
    const orientation = ['portrait', 'landscape'].find((known) => known === req.query('orientation'))
    if (!name && !orientation) return next()
    const manifest = JSON.parse(await readFile(join(folder, 'manifest.webmanifest'), 'utf8'))
    const wanted = { ...manifest, ...(name && { name, short_name: name }), ...(orientation && { orientation }) }
    return Response.json(wanted, { headers: { 'content-type': 'application/manifest+json', 'cache-control': askEachTime } })
  })
  http.get('/:name{\\w[\\w-]*\\.\\w+}', async (context) => {
    const path = join(folder, context.req.param('name'))
    return (await answerWithFile(path, context.req.raw, { 'cache-control': askEachTime })) ?? noSuchFile()
  })
}

/**
 * Whoever has typed an address that there isn't, such as "/settings", comes to the application. Frames hold pages of others, and calls of
 * programs are told the truth. It comes after all rooms whose own addresses lie elsewhere than below these two.
 */
export const strayVisitsRoom: Room = ({ http }, { environment }) => {
  http.get('*', async (context, next) => {
    const { req } = context
    const isVisit = req.header('accept')?.includes('text/html') && (req.header('sec-fetch-dest') ?? 'document') === 'document'
    if (!isVisit || environment.pagesDirectory === null || /^\/(api|auth)(\/|$)/.test(req.path)) return next()
    return context.redirect('/')
  })
}

function noSuchFile(): never {
  throw new HttpFailure(404, 'There is nothing at this address.')
}

/** `/npm/@fontsource/inter/files/inter-latin-400-normal.woff2`: the layout of the public services for npm's files. */
function findFont(path: string): string | null {
  const file = /^\/npm\/(?:@|%40)fontsource(?:\/|%2f)([\w-]+\/files\/[\w-]+\.woff2)$/i.exec(path)?.[1]
  if (!file) return null
  try {
    return createRequire(import.meta.url).resolve(`@fontsource/${file}`)
  } catch {
    return null
  }
}
