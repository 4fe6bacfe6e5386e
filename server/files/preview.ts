import type { Hono } from 'hono'
import { stat } from 'node:fs/promises'
import { basename, dirname, relative, sep } from 'node:path'
import { fileLimits, type PreviewGrantAnswer, previewRequestSchema } from '../../src/contract/files'
import { leadLinksOut } from '../../src/lib/still-page'
import { answerJson } from '../http/answer-json'
import { callerOf } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { findInWorkspace } from './access'
import { fileCall, refusal } from './file-failures'
import { previewGrants, stillPreviewGrants } from './grants'
import { isBelow, readPath, resolveLinks } from './paths'
import { readMediaType } from './reading'
import { type OpenFile, openRegularFile, refuseUnlessRegular, serveFile } from './serve-file'
import type { Workspace } from './workspace'

export const previewAddress = '/api/fs/preview/'

const runningPage = 'sandbox allow-scripts allow-forms allow-popups allow-modals allow-downloads'
/** Lets a page run nothing, and load only what lies beside it. */
export const stillPage = [
  'sandbox allow-popups allow-popups-to-escape-sandbox',
  "default-src 'self' data: 'unsafe-inline'",
  "script-src 'none'",
  "base-uri 'self'",
  "form-action 'none'",
].join('; ')

/** Asks for a grant: the preview frame has no authority of its own. */
export function enterPreviewCalls(http: Hono, workspace: Workspace): void {
  http.post(
    '/api/fs/preview',
    fileCall(async (context) => {
      const { path, still } = await readBody(context.req.raw, previewRequestSchema)
      const file = await findInWorkspace(workspace, readPath(path))
      refuseUnlessRegular(await stat(file))
      const named = context.req.query('directory')
      const folder = named ? await findInWorkspace(workspace, readPath(named)) : dirname(file)
      if (!isBelow(file, folder)) throw refusal('outside-workspace')
      const { grant } = (still ? stillPreviewGrants : previewGrants).issue(folder, callerOf(context.req.raw).ended)
      return answerJson({ grant } satisfies PreviewGrantAnswer)
    }),
  )
}

/** What a preview frame loads. The grant in the address is its only authority. */
export function enterPreviewFiles(http: Hono): void {
  http.get(
    `${previewAddress}:grant/*`,
    fileCall(async (context) => {
      const [grant = '', ...segments] = new URL(context.req.url).pathname.slice(previewAddress.length).split('/').map(decodeSegment)
      const runningFolder = previewGrants.find(grant)
      const folder = runningFolder ?? stillPreviewGrants.find(grant)
      if (folder === null) throw new HttpFailure(403, 'This preview has expired. Open it again.')

      const named = segments.join('/')
      const path = readPath(/^[a-z]:\//i.test(named) ? named : `/${named}`)
      const place = await resolveLinks(path)
      if (!isBelow(place, folder) || isHidden(relative(folder, place)) || isHidden(basename(path))) throw refusal('not-found')
      const file = await openRegularFile(place)
      const type = await readMediaType(file, basename(path))
      const isStill = runningFolder === null
      const answer = isStill && type.startsWith('text/html') && file.stats.size <= fileLimits.textBytes ? serveStillPage : serveFile
      return answer(context.req.raw, file, {
        'content-type': type,
        'access-control-allow-origin': '*',
        'content-security-policy': isStill ? stillPage : runningPage,
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      })
    }),
  )
}

/** Read as single bytes, so that every encoding stays as it is. */
async function serveStillPage(_request: Request, { handle }: OpenFile, headers: Record<string, string>): Promise<Response> {
  try {
    const page = await handle.readFile('latin1')
    return new Response(Buffer.from(leadLinksOut(page), 'latin1'), { headers })
  } finally {
    await handle.close()
  }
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
