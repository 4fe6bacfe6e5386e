import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { getMimeType } from 'hono/utils/mime'

/** Packed forms lie beside the files they belong to; the build makes them. The first one the browser takes is sent. */
const packedForms = [
  { encoding: 'br', ending: '.br' },
  { encoding: 'gzip', ending: '.gz' },
]

/** Answers with the file, packed if possible, or 304 when the browser has it already. Null when there is none. */
export async function answerWithFile(path: string, request: Request, headers: Record<string, string>): Promise<Response | null> {
  const file = await readPacked(path, request.headers.get('accept-encoding') ?? '')
  return file && answerWithContent(file, path, request, headers)
}

type Content = { content: Uint8Array<ArrayBuffer>; encoding?: string }

/** The same for what no file holds in this form. Its name tells the type. */
export function answerWithContent(file: Content, name: string, request: Request, headers: Record<string, string>): Response {
  const etag = `"${createHash('sha256').update(file.content).digest('base64url').slice(0, 22)}"`
  const common = { ...headers, etag, vary: 'Accept-Encoding' }
  if (matches(request.headers.get('if-none-match'), etag)) return new Response(null, { status: 304, headers: common })
  return new Response(file.content, {
    headers: {
      ...common,
      ...(file.encoding ? { 'content-encoding': file.encoding } : {}),
      'content-type': getMimeType(name) ?? 'application/octet-stream',
      'x-content-type-options': 'nosniff',
    },
  })
}

async function readPacked(path: string, accepted: string): Promise<Content | null> {
  for (const { encoding, ending } of packedForms) {
    if (!new RegExp(`\\b${encoding}\\b`).test(accepted)) continue
    const content = await readIfThere(path + ending)
    if (content) return { content, encoding }
  }
  const content = await readIfThere(path)
  return content && { content }
}

async function readIfThere(path: string): Promise<Uint8Array<ArrayBuffer> | null> {
  try {
    return new Uint8Array(await readFile(path))
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'EISDIR' || code === 'ENOTDIR') return null
    throw error
  }
}

function matches(header: string | null, etag: string): boolean {
  return header?.split(',').some((known) => known.trim().replace(/^W\//, '') === etag) ?? false
}
