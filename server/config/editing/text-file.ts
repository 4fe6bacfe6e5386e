import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { oneAtATime } from '../../../src/lib/in-turn'
import { errorCode, isMissing, refusal } from '../../files/file-failures'
import { resolveLinks } from '../../files/paths'
import { putFile } from '../../files/replace-file'
import { HttpFailure } from '../../http/failure'
import { readRegularFile } from '../../storage/regular-file'

// Configuration files belong to the user, who may have one open in an editor or keep it under version control.

/** What the file says; null: there is none. A file that is no text is refused: saved again it would be another one. */
export async function readText(path: string): Promise<string | null> {
  const bytes = await readRegularFile(path).catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
  if (!bytes) return null
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw new HttpFailure(409, `${path} is not a text file.`)
  }
}

class ChangedMeanwhile extends Error {}
const mostAttempts = 5

type Access = { /** Others on this machine may not read a file made here. */ isPrivate?: boolean }

/**
 * Writes what `edit` makes of the present text; null stands for a missing file, and as an answer for no change. When
 * another program changes the file in that moment, `edit` is asked again with the new text.
 */
export async function editText(path: string, edit: (text: string | null) => string | null, { isPrivate }: Access = {}): Promise<void> {
  const place = await resolveLinks(path)
  for (let attempt = 1; ; attempt += 1) {
    const before = await readText(place)
    const after = edit(before)
    if (after === null || after === before) return
    const check = async () => {
      if ((await readText(place)) !== before) throw new ChangedMeanwhile(`${path} is being changed by another program.`)
    }
    try {
      await mkdir(dirname(place), { recursive: true })
      await putFile(
        place,
        async (file) => {
          if (isPrivate && before === null) await file.chmod(0o600)
          await file.writeFile(after)
        },
        { overwrite: before !== null, check },
      )
      return
    } catch (error) {
      // Whoever changes a setting doesn't know which file that is.
      if (/^(EACCES|EPERM|EROFS)$/.test(errorCode(error)))
        throw refusal('os-permission', `The operating system does not let ${path} be changed.`)
      if (!(error instanceof ChangedMeanwhile)) throw error
      if (attempt === mostAttempts) throw new HttpFailure(409, error.message)
    }
  }
}

/** For changes of the configuration: each begins with what the one before has left. */
export const inTurn = oneAtATime()
