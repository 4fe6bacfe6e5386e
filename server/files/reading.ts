import type { Hono } from 'hono'
import type { Stats } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { fileLimits, type FileStatAnswer } from '../../src/contract/files'
import { isSecretPath } from '../../src/lib/secret-files'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import { findReadableFile } from './access'
import { holdsHarmfulDrawing } from './drawings'
import { fileCall, isMissing, refusal } from './file-failures'
import { mediaTypeOf, signatureLength } from './media-type'
import { readPath, writePath } from './paths'
import { openRegularFile, serveFile, type OpenFile } from './serve-file'
import type { Workspace } from './workspace'

export function enterReadingCalls(http: Hono, workspace: Workspace): void {
  const statQuickly = createQuickStat(workspace)

  http.get(
    '/api/fs/stat',
    fileCall(async (context) => {
      const path = readPath(context.req.query('path'))
      try {
        const isOnlyNamed = context.req.query('named') === 'true'
        const known = isOnlyNamed ? null : await statQuickly(path)
        const place = known ? path : await findReadableFile(workspace, context)
        // A link may lead there under a harmless name.
        if (isOnlyNamed && isSecretPath(writePath(place))) throw refusal('outside-workspace')
        const stats = known ?? (await stat(place))
        const { size, mtimeMs } = stats
        const isReadOnly = (context.req.query('allowOutsideWorkspace') === 'true' && !(await workspace.mayChange(path))) || undefined
        return answerJson({ path: writePath(path), isFile: stats.isFile(), size, mtimeMs, isReadOnly } satisfies FileStatAnswer)
      } catch (error) {
        // Answers are full of words like "/api/users". For who only wonders, what may not be seen is not there.
        const isUnseen = isMissing(error) || (error instanceof HttpFailure && error.fields.reason === 'outside-workspace')
        if (context.req.query('optional') === 'true' && isUnseen) return answerJson({ exists: false })
        throw error
      }
    }),
  )

  http.get(
    '/api/fs/read',
    fileCall(async (context) => {
      let file: OpenFile
      try {
        file = await openRegularFile(await findReadableFile(workspace, context))
      } catch (error) {
        if (context.req.query('optional') === 'true' && isMissing(error)) return new Response(null, { status: 204 })
        throw error
      }
      if (file.stats.size > fileLimits.textBytes) {
        await file.handle.close()
        throw refusal('too-large')
      }
      return serveFile(context.req.raw, file, { 'content-type': 'text/plain; charset=utf-8', 'x-content-type-options': 'nosniff' })
    }),
  )

  http.get(
    '/api/fs/raw',
    fileCall(async (context) => {
      const place = await findReadableFile(workspace, context)
      const name = basename(readPath(context.req.query('path')))
      const file = await openRegularFile(place)
      const type = await readMediaType(file, name)
      const isDownload = context.req.query('download') === 'true'
      if (type.startsWith('image/svg') && !isDownload && (await holdsHarmfulDrawing(file).catch(() => true))) {
        await file.handle.close()
        throw new HttpFailure(415, 'This drawing is too large to be shown.', { code: 'file-too-large' })
      }
      return serveFile(context.req.raw, file, {
        'content-type': type,
        'x-content-type-options': 'nosniff',
        // A foreign page could run a program of the workspace as its own script, and so read what stands in it.
        ...(/^(image|audio|video|font)\//.test(type) ? {} : { 'cross-origin-resource-policy': 'same-origin' }),
        // A page of the workspace must not act as a page of ours.
        'content-security-policy': 'sandbox',
        ...(isDownload ? { 'content-disposition': attachmentNamed(name) } : {}),
      })
    }),
  )
}

/** Closes the file when it cannot be read. */
export async function readMediaType({ handle }: OpenFile, name: string): Promise<string> {
  try {
    const { buffer, bytesRead } = await handle.read(new Uint8Array(signatureLength), 0, signatureLength, 0)
    return mediaTypeOf(name, buffer.subarray(0, bytesRead))
  } catch (error) {
    await handle.close()
    throw error
  }
}

function attachmentNamed(name: string): string {
  const plain = name.replace(/[^\x20-\x7e]|["\\%]/g, '_')
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
  return `attachment; filename="${plain}"; filename*=UTF-8''${encoded}`
}

const folderKnownFor = 5_000
const mostFolders = 2_000

/**
 * Open files are asked for every two seconds, the paths in an answer in bursts: for a file in a folder that was found
 * inside the workspace a moment ago one look at the disk is enough. Null: take the long way.
 */
function createQuickStat(workspace: Workspace): (path: string) => Promise<Stats | null> {
  const folders = new Map<string, { since: number; isInside: Promise<boolean> }>()

  return async (path) => {
    const folder = dirname(path)
    let known = folders.get(folder)
    if (!known || performance.now() - known.since > folderKnownFor) {
      if (folders.size >= mostFolders) folders.clear()
      known = { since: performance.now(), isInside: workspace.contains(folder) }
      folders.set(folder, known)
    }
    if (!(await known.isInside)) return null
    const stats = await lstat(path)
    return stats.isSymbolicLink() ? null : stats
  }
}
