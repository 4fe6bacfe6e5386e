import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { writeFileSafely } from '../../storage/json-file'
import { readRegularFile } from '../../storage/regular-file'
import type { Checkout } from '../checkout'

/**
 * Worktrees name the place of their repository. Once somebody has renamed or moved that, nothing works in them any more until they
 * are told. `isOwn`: only these are touched; a repository can name any folder as its worktree.
 */
export async function reconnectWorktrees({ sharedData }: Checkout, isOwn: (path: string) => boolean): Promise<void> {
  const list = join(sharedData, 'worktrees')
  for (const name of await readdir(list).catch(() => [])) {
    const link = (await readText(join(list, name, 'gitdir'))).trim()
    if (!link || !isOwn(dirname(link))) continue
    const named = /^gitdir: (.+)/.exec(await readText(link))?.[1]?.trim()
    if (!named) continue
    const former = resolve(dirname(link), named)
    const isGone = basename(former) === name && !existsSync(dirname(dirname(former)))
    if (isGone) await writeFileSafely(link, `gitdir: ${join(list, name)}\n`, 0o644)
  }
}

const readText = (path: string) => readRegularFile(path).then(String, () => '')
