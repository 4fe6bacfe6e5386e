import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

const deepest = 5
const searchTime = 5_000

/** The repositories below a folder, without looking for further ones inside them. */
export async function findRepositories(root: string): Promise<string[]> {
  const end = performance.now() + searchTime
  const repositories: string[] = []

  async function enter(folder: string): Promise<string[]> {
    if (performance.now() > end) return []
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    if (folder !== root && isRepository(entries)) {
      repositories.push(folder)
      return []
    }
    return entries.filter(isWorthEntering).map((entry) => join(folder, entry.name))
  }

  let level = [root]
  for (let depth = 0; depth <= deepest && level.length > 0; depth++) level = (await Promise.all(level.map(enter))).flat()
  return repositories.sort()
}

/** The main checkout has a folder of this name, a worktree or submodule a file. */
export function isRepository(entries: Dirent[]): boolean {
  return entries.some((entry) => entry.name === '.git')
}

/** Links are not followed: they may lead round in circles. */
export function isWorthEntering(entry: Dirent): boolean {
  return entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules'
}
