import type { SessionMessageInfo } from '@opencode/client'
import { basename, isAbsolute, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type ImageGrantAnswer, imageGrantRequest } from '../../src/contract/image-grants'
import { decodeAddress } from '../../src/lib/decode-address'
import { isMissing } from '../files/file-failures'
import { outsideFileGrants } from '../files/grants'
import { mediaTypeOf, signatureLength } from '../files/media-type'
import { resolveLinks, writePath } from '../files/paths'
import { openRegularFile } from '../files/serve-file'
import type { Workspace } from '../files/workspace'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { Room } from '../services'

type Grant = ImageGrantAnswer['results'][number]

/** What an agent shows may lie anywhere on the disk. Only what really stands in one of its messages can be seen this way. */
export const imageGrantsRoom: Room = ({ http }, { openCode, workspace }) => {
  http.post('/api/morvalen/sessions/:id/markdown-image-grants', async (context) => {
    const { directory, messageId, sources } = await readBody(context.req.raw, imageGrantRequest)
    const texts = await readMessageTexts(openCode, context.req.param('id'), messageId)
    const results = await Promise.all(
      sources.map(async (source): Promise<Grant> => {
        const isWritten = texts.some((text) => text.includes(source))
        return { source, ...(isWritten ? await grantImage(workspace, directory, source) : { status: 'error' }) }
      }),
    )
    return answerJson({ results } satisfies ImageGrantAnswer)
  })
}

// ---- the message

async function readMessageTexts(openCode: OpenCodeLink, sessionId: string, messageId: string): Promise<string[]> {
  const response = await openCode.request(`${sessionPath(sessionId)}/message/${encodeURIComponent(messageId)}`)
  if (response.status === 404 || response.status === 400) return []
  if (!response.ok) throw new HttpFailure(502, 'OpenCode could not read the message.')
  const { data } = (await response.json()) as { data: SessionMessageInfo }
  return textsOf(data).flatMap((text) => [text, withoutEscapes(text)])
}

/** The words of a message, and the pages it shows. */
function textsOf(message: SessionMessageInfo): string[] {
  if (message.type !== 'assistant') return 'text' in message && typeof message.text === 'string' ? [message.text] : []
  return message.content.flatMap((part) => {
    if (part.type !== 'tool') return [part.text]
    const { input } = part.state
    return typeof input === 'object' && typeof input.html === 'string' ? [input.html] : []
  })
}

const namedCharacters: Record<string, string> = { amp: '&', quot: '"', '#39': "'", lt: '<', gt: '>' }

/** A source is asked for as it reads, and may be written "a\_b.png" or "a&amp;b.png". */
function withoutEscapes(text: string): string {
  return text.replace(/\\([!-/:-@[-`{-~])/g, '$1').replace(/&(amp|quot|#39|lt|gt);/g, (_, name: string) => namedCharacters[name] ?? '')
}

// ---- the file

async function grantImage(workspace: Workspace, directory: string, source: string): Promise<Omit<Grant, 'source'>> {
  for (const path of possiblePaths(directory, source)) {
    try {
      const place = await resolveLinks(path)
      const isInside = await workspace.contains(place)
      const content = await readVersion(place, isInside)
      if (content === null) return { status: 'error' }
      if (isInside) return { status: 'ready', path: writePath(place), content }
      const { grant, expiresAt } = outsideFileGrants.issue(place)
      return { status: 'ready', path: writePath(place), content, outsideFileGrant: grant, expiresAt }
    } catch (error) {
      if (!isMissing(error)) return { status: 'error' }
    }
  }
  return { status: 'missing' }
}

/** A name may hold "?", "#" and "%", but mostly they are what they are in an address. */
function possiblePaths(directory: string, source: string): string[] {
  const address = source.replace(/[?#].*$/s, '')
  const names = /^file:/i.test(source) ? [pathOfFileUrl(address)] : [source, address, decodeAddress(address)]
  const paths = names.flatMap((name) => {
    const path = name.replaceAll('\\', '/')
    // "//host/share/x.png" is another computer to Windows, and looking there would sign in to it.
    if (!path || path.includes('\0') || path.startsWith('//')) return []
    if (isAbsolute(path)) return [resolve(path)]
    return isAbsolute(directory) ? [resolve(directory, path)] : []
  })
  return [...new Set(paths)]
}

function pathOfFileUrl(url: string): string {
  try {
    return fileURLToPath(url)
  } catch {
    return ''
  }
}

const pictures = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

/**
 * Of a file that can be shown, else null. That is told by the first bytes: a name proves nothing. In the workspace, where every file can
 * be read anyway, videos count too.
 */
async function readVersion(place: string, isInside: boolean): Promise<string | null> {
  const { handle, stats } = await openRegularFile(place)
  try {
    const { buffer, bytesRead } = await handle.read(new Uint8Array(signatureLength), 0, signatureLength, 0)
    const firstBytes = buffer.subarray(0, bytesRead)
    const isVideo = () => isInside && mediaTypeOf(basename(place), firstBytes).startsWith('video/')
    return pictures.has(mediaTypeOf('', firstBytes)) || isVideo() ? `${stats.size}-${stats.mtimeMs}` : null
  } finally {
    await handle.close()
  }
}
