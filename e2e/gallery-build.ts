import { mkdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))

/**
 * `npm test` has built it beforehand. Otherwise the worker that comes first builds, and the others wait for it. Every run begins
 * with an empty output folder.
 */
export async function buildOnce(folder: string): Promise<string> {
  const unfinished = `${folder}-unfinished`
  await mkdir(join(folder, '..'), { recursive: true })
  const isFirst = await mkdir(unfinished).then(
    () => true,
    () => false,
  )
  if (isFirst) {
    await buildGallery(unfinished)
    await rename(unfinished, folder)
    await mkdir(unfinished)
  }
  while (!(await readFile(join(folder, 'gallery.html')).catch(() => null))) await wait(50)
  return folder
}

export async function buildGallery(folder: string): Promise<void> {
  const { build } = await import('vite')
  // It would warn of how the gallery is cut into files, which matters to nobody.
  await build({ root, mode: 'gallery', logLevel: 'error', build: { outDir: folder, emptyOutDir: false } })
}
