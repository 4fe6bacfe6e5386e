import { readlink, symlink, unlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import type { ConfigScope } from '../../src/contract/config'
import { isBelow, resolveLinks } from '../files/paths'
import { moveToFreeName } from '../files/replace-file'
import { HttpFailure } from '../http/failure'

/** Control characters, and what means something in a path of this machine. */
const forbidden = process.platform === 'win32' ? /[\p{Cc}\\:*?"<>|]/u : /[\p{Cc}\\]/u

/** A name as it came with a request. It becomes the name of a file, "/" in it leads into subfolders. */
export function checkName(name: string): string {
  const parts = name.split('/')
  const isPlain = parts.every((part) => part !== '' && part !== '.' && part !== '..' && part === part.trim())
  // A key of this name would disappear in the object that holds it.
  if (!isPlain || forbidden.test(name) || parts.includes('__proto__'))
    throw new HttpFailure(400, 'This name cannot be used.', { code: 'name-unusable' })
  return name
}

/** The path below `folder`. A link on the way that leads out of the folder is refused. */
export async function pathInside(folder: string, name: string): Promise<string> {
  const path = join(folder, checkName(name))
  const [place, root] = await Promise.all([resolveLinks(path), resolveLinks(folder)])
  if (!isBelow(place, root)) throw new HttpFailure(400, `${path} leads out of its folder.`)
  return path
}

/** The user may keep agents, commands, snippets and plugins behind links, as in a folder of dotfiles. Those in a project may be a stranger's. */
export async function itemPath({ scope, folder }: { scope: ConfigScope; folder: string }, name: string): Promise<string> {
  return scope === 'user' ? join(folder, checkName(name)) : pathInside(folder, name)
}

/** A link goes on leading where it led. */
export async function moveItem(from: string, to: string): Promise<void> {
  const target = await readlink(from).catch(() => null)
  if (target === null || isAbsolute(target) || dirname(from) === dirname(to)) return moveToFreeName(from, to)
  await symlink(relative(await resolveLinks(dirname(to)), resolve(await resolveLinks(dirname(from)), target)), to)
  await unlink(from)
}
