/*
 * Turns the files, agents and skills attached to a prompt into the fields that are stored with it.
 * Each file goes by its address: a data: address is decoded in place, a file: address is read from
 * disk, and anything else is refused. Both ways end in base64 text with a media type. One bad
 * attachment rejects the whole call, so no prompt is built from half of its parts.
 */
import type { PromptFileAttachment, SessionInboxUserPayload } from '@opencode/client'
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ApiError } from '../http/errors'
import type { Catalog } from '../kernel'
import type { PromptParts } from './prompt-schemas'

/** Larger files are named in the prompt but not copied into it. */
const largestCopy = 10 * 1024 * 1024

/** Turns what a caller attached into what the session keeps: the files' content, the skills' names. */
export async function readPromptParts(
  parts: PromptParts,
  directory: string,
  catalog: Catalog,
): Promise<Pick<SessionInboxUserPayload, 'files' | 'agents' | 'skills'>> {
  // The results keep the order of the input, though the files are read side by side.
  const files = await Promise.all((parts.files ?? []).map(readAttachment))
  const skills = await Promise.all(
    (parts.skills ?? []).map(async ({ id, mention }) => {
      const skill = await catalog.skill(directory, id)
      if (!skill) throw new ApiError('InvalidRequestError', `There is no skill ${id}`, { kind: 'skill', field: 'skills' })
      return { id, name: skill.name, ...(mention && { mention }) }
    }),
  )
  // Empty lists leave no field at all, so `files: []` and a missing `files` give the same result.
  return {
    ...(files.length > 0 && { files }),
    ...(parts.agents?.length && { agents: parts.agents }),
    ...(skills.length > 0 && { skills }),
  }
}

type FileInput = NonNullable<PromptParts['files']>[number]

async function readAttachment({ uri, ...rest }: FileInput): Promise<PromptFileAttachment> {
  // `rest` is spread last, so a name given by the caller replaces the one taken from the path.
  if (/^data:/i.test(uri)) return { ...readDataAddress(uri), source: { type: 'inline' }, ...rest }
  if (/^file:/i.test(uri)) return { ...(await readFileAddress(uri)), ...rest }
  throw new ApiError('InvalidRequestError', 'A file has to be given by a data: or file: address', { field: 'files' })
}

function readDataAddress(uri: string): { data: string; mime: string } {
  const comma = uri.indexOf(',')
  // For `data:image/png;base64,AAAA` this gives the type `image/png` and the parameters
  // `['base64']`.
  const [mime = '', ...parameters] = uri.slice('data:'.length, comma).split(';')
  if (comma < 0) throw new ApiError('InvalidRequestError', 'The data: address of a file has no content', { field: 'files' })
  const content = uri.slice(comma + 1)
  const isBase64 = parameters.some((parameter) => parameter.trim().toLowerCase() === 'base64')
  // A broken percent escape such as `%zz` makes `decodeURIComponent` throw, which becomes a
  // refusal of the input.
  try {
    // Read and written once more: the stored text is plain base64 however it came.
    const bytes = Buffer.from(content.includes('%') ? decodeURIComponent(content) : content, isBase64 ? 'base64' : 'utf8')
    // `data:,Hi` names no type, so it is stored as text/plain with the data `SGk=`.
    return { data: bytes.toString('base64'), mime: mime || 'text/plain' }
  } catch {
    throw new ApiError('InvalidRequestError', 'The data: address of a file cannot be read', { field: 'files' })
  }
}

async function readFileAddress(uri: string): Promise<PromptFileAttachment> {
  let path: string
  try {
    // What follows `?` or `#` is no part of the path; `source` below still keeps the whole
    // address.
    path = fileURLToPath(uri.replace(/[?#].*$/, ''))
  } catch {
    throw new ApiError('InvalidRequestError', `This is not the address of a file here: ${uri}`, { field: 'files' })
  }
  // Every failure of `stat` counts as a missing file, a denied access too.
  const found = await stat(path).catch(() => null)
  if (!found) throw new ApiError('InvalidRequestError', `There is no file ${path}`, { field: 'files' })
  const source = { type: 'uri', uri } as const
  const name = basename(path)
  if (found.isDirectory()) return { data: '', mime: 'application/x-directory', source, name }
  // The size is checked before reading, so a large file never gets into memory. A file of exactly
  // 10485760 bytes is still copied.
  if (!found.isFile() || found.size > largestCopy) return { data: '', mime: 'application/octet-stream', source, name }
  const bytes = await readFile(path)
  return { data: bytes.toString('base64'), mime: mimeOf(name, bytes), source, name }
}

const imageTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  pdf: 'application/pdf',
}

function mimeOf(name: string, bytes: Buffer): string {
  // `photo.PNG` is looked up as `png`. Without a dot the index is -1 + 1 = 0, so the whole name is
  // looked up.
  const known = imageTypes[name.slice(name.lastIndexOf('.') + 1).toLowerCase()]
  // A zero byte among the first 8000 marks binary content; an empty file counts as text.
  return known ?? (bytes.subarray(0, 8_000).includes(0) ? 'application/octet-stream' : 'text/plain')
}
