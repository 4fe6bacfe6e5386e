import { readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { ToolFailure } from '../tool'

export type ProjectPath = {
  /** With every link resolved: the place that is really read or written. */
  absolute: string
  /** Below the project folder, with "/" on every system; the absolute path when it lies outside. */
  shown: string
  inside: boolean
}

export async function locateInProject(directory: string, path: string): Promise<ProjectPath> {
  // A folder that is gone has no files; that is for the caller to find out.
  const root = await realpath(directory).catch(() => resolve(directory))
  const wanted = path === '~' || path.startsWith('~/') ? join(homedir(), path.slice(1)) : resolve(root, path)
  const absolute = await resolveLinks(wanted)
  const below = relative(root, absolute)
  const inside = below !== '..' && !below.startsWith(`..${sep}`) && !isAbsolute(below)
  return { absolute, inside, shown: inside ? below.split(sep).join('/') || '.' : absolute }
}

/** For everything that writes: a path outside of the project folder is refused, also one that a link leads to. */
export async function writableInProject(directory: string, path: string): Promise<ProjectPath> {
  const place = await locateInProject(directory, path)
  if (!place.inside) throw new ToolFailure(`${path} lies outside of the project folder, so it was not changed.`, 'path.outside')
  if (place.shown === '.') throw new ToolFailure('A file name is needed, not the project folder itself.', 'path.invalid')
  return place
}

/** Like `realpath`, but the last parts of the path need not exist yet. */
async function resolveLinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code
    if (code !== 'ENOENT' && code !== 'ENOTDIR') throw error
  }
  const parent = dirname(path)
  if (parent === path) return path
  const realParent = await resolveLinks(parent)
  // A link to something that does not exist: writing to it would create its target.
  const target = await readlink(join(realParent, basename(path))).catch(() => null)
  return target === null ? join(realParent, basename(path)) : resolveLinks(resolve(realParent, target))
}
