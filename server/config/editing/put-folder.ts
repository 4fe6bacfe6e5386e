import { randomUUID } from 'node:crypto'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { moveToFreeName } from '../../files/replace-file'
import { checkName } from '../names'

export type NewFile = { path: string; content: string | Uint8Array; isExecutable?: boolean }

/**
 * Makes a folder with these files. It gets its name only when it is complete; a folder that has the name already is a
 * conflict, or with `overwrite` is replaced as a whole.
 */
export async function putFolder(folder: string, files: readonly NewFile[], { overwrite = false } = {}): Promise<void> {
  for (const { path } of files) checkName(path)
  await mkdir(dirname(folder), { recursive: true })
  // One level up: nobody looks for definitions there.
  const draft = join(dirname(dirname(folder)), `.morvalen-${randomUUID()}`)
  const old = `${draft}.old`
  try {
    for (const { path, content, isExecutable } of files) {
      const place = join(draft, path)
      await mkdir(dirname(place), { recursive: true })
      await writeFile(place, content, { flag: 'wx', mode: isExecutable ? 0o777 : 0o666 })
    }
    const isReplacing =
      overwrite &&
      (await rename(folder, old).then(
        () => true,
        () => false,
      ))
    await moveToFreeName(draft, folder).catch(async (error) => {
      if (isReplacing) await rename(old, folder)
      throw error
    })
    // Not after a failure: it may be all that is left.
    await rm(old, { recursive: true, force: true })
  } finally {
    await rm(draft, { recursive: true, force: true })
  }
}
