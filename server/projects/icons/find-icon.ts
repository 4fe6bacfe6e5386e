import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { maxProjectIconBytes } from '../../../src/contract/projects'
import { isBelow, resolveLinks } from '../../files/paths'
import { openRegularFile } from '../../files/serve-file'
import { iconTypeOf } from './icon-image'

/** Where projects keep what stands for them, the likeliest place first. */
const folders = ['', 'public', 'static', 'app', 'src/app', 'src', 'assets', 'src/assets', 'web', 'web/public', 'images', 'docs']

/** A favicon is made to be small, and a drawing is sharp in every size. */
const names = ['favicon', 'logo'].flatMap((name) => ['svg', 'png', 'jpg', 'jpeg', 'ico'].map((ending) => `${name}.${ending}`))

/** The image that a project shows in browsers or in its readme; null when it has none that can be used. */
export async function findProjectIcon(project: string): Promise<Buffer | null> {
  const root = await resolveLinks(project)
  for (const folder of folders) {
    const entries = await readdir(join(root, folder)).catch(() => [])
    for (const name of names) {
      for (const entry of entries.filter((found) => found.toLowerCase() === name)) {
        const image = await readIcon(root, join(root, folder, entry)).catch(() => null)
        if (image) return image
      }
    }
  }
  return null
}

async function readIcon(root: string, path: string): Promise<Buffer | null> {
  const place = await resolveLinks(path)
  if (!isBelow(place, root)) return null
  const { handle, stats } = await openRegularFile(place)
  try {
    if (stats.size === 0 || stats.size > maxProjectIconBytes) return null
    const bytes = await handle.readFile()
    return iconTypeOf(bytes) ? bytes : null
  } finally {
    await handle.close()
  }
}
