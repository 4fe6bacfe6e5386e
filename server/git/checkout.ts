import { realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { HttpFailure } from '../http/failure'
import { readRegularFile } from '../storage/regular-file'

export type Checkout = {
  /** The top of the working tree. */
  root: string
  /** Where git keeps what belongs to this checkout alone. */
  ownData: string
  /** Where it keeps what all checkouts of the repository share. */
  sharedData: string
}

/** Looks for it as git does, but without starting git. Null: the folder lies in no working tree. */
export async function findCheckout(folder: string): Promise<Checkout | null> {
  const place = await realpath(folder).catch(() => {
    throw new HttpFailure(404, 'This folder does not exist.')
  })
  for (let root = place; ; root = dirname(root)) {
    const ownData = await findData(join(root, '.git'))
    if (ownData) {
      const shared = await readRegularFile(join(ownData, 'commondir')).then(String, () => '.')
      return { root, ownData, sharedData: await realpath(resolve(ownData, shared.trim())).catch(() => ownData) }
    }
    if (root === dirname(root)) return null
  }
}

export async function requireCheckout(folder: string): Promise<Checkout> {
  const checkout = await findCheckout(folder)
  if (!checkout) throw new HttpFailure(400, 'This folder is not a git repository.', { code: 'NOT_A_REPOSITORY' })
  return checkout
}

/** The main checkout has a folder of this name. In a worktree or submodule it is a file that names one elsewhere. */
async function findData(mark: string): Promise<string | null> {
  const kind = await stat(mark).catch(() => null)
  if (!kind) return null
  const named = kind.isDirectory() ? '.' : /^gitdir: (.+)/.exec(await readRegularFile(mark).then(String, () => ''))?.[1]
  if (!named) return null
  const data = kind.isDirectory() ? mark : resolve(dirname(mark), named.trim())
  return (await stat(join(data, 'HEAD')).catch(() => null)) && realpath(data)
}
