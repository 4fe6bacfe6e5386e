import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path'
import { HttpFailure } from '../http/failure'
import { refuseSpaceFolder } from '../spaces/refusals'
import { errorCode, isMissing } from './file-failures'

const longestLinkChain = 40

/** The absolute path that a caller names, in the form of this machine and with ".." applied. "\" counts as "/". */
export function readPath(value: unknown): string {
  const path = typeof value === 'string' ? value.replaceAll('\\', '/') : ''
  if (!isAbsolute(path) || path.includes('\0')) throw new HttpFailure(400, 'The path has to be absolute.')
  refuseSpaceFolder(path)
  return resolve(path)
}

/** A path as answers carry it. */
export function writePath(path: string): string {
  return sep === '/' ? path : path.replaceAll(sep, '/')
}

/** Where a path really leads: links are followed as far as anything exists, and also when their target does not. */
export function resolveLinks(path: string): Promise<string> {
  return follow(path, 0)
}

async function follow(path: string, followed: number): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (!isMissing(error) || errorCode(error) === 'ELOOP' || followed > longestLinkChain) throw error
  }
  const parent = dirname(path)
  if (parent === path) return path
  const realParent = await follow(parent, followed)
  const target = await readlink(path).catch(() => null)
  return target === null ? join(realParent, basename(path)) : follow(resolve(realParent, target), followed + 1)
}

/** The place of an entry itself: links on the way are followed, the last name is not, even when it is a link. */
export async function resolveEntry(path: string): Promise<string> {
  return join(await resolveLinks(dirname(path)), basename(path))
}

export function isBelow(path: string, folder: string): boolean {
  return path.startsWith(folder.endsWith(sep) ? folder : folder + sep)
}

export function isSameOrBelow(path: string, folder: string): boolean {
  return path === folder || isBelow(path, folder)
}
