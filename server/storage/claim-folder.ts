import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { StartFailure } from '../start-failure'
import { draftOf } from './json-file'

/** A server that is being started itself answers as soon as it stands. */
const longestAnswer = 10_000
/** The note is made first and filled at once. */
const longestWriting = 500

/**
 * Notes in the data folder which server uses it, and refuses when that is another one: two would overwrite each other's
 * files. Whether the noted server still lives, it tells itself, so a crash leaves nothing behind that must be removed.
 * `readServerId`: of the server whose data lies in the folder.
 */
export async function claimFolder(
  dataDirectory: string,
  address: string,
  readServerId: () => Promise<string>,
): Promise<{ release: () => Promise<void> }> {
  const note = join(dataDirectory, 'running.txt')
  while (!(await makeNote(note, address))) {
    const other = await readNote(note)
    if (other === null) continue
    // The port is ours, so whoever had it is gone.
    const id = other && other !== address && (await askForId(other))
    if (id && id === (await readServerId())) {
      throw new StartFailure(
        `Morvalen already runs at ${other} with this data folder. Use that one, or choose another folder with MORVALEN_DATA_DIR.`,
      )
    }
    await removeNote(note, other)
  }
  let isHeld = true
  return {
    async release() {
      // Said a second time, it would concern the note of the next server.
      if (!isHeld) return
      isHeld = false
      await rm(note, { force: true })
    },
  }
}

/** False: there is one. Of two servers that are started at the same moment only one can make it. */
async function makeNote(note: string, address: string): Promise<boolean> {
  return writeFile(note, address, { flag: 'wx', mode: 0o600 }).then(
    () => true,
    async (error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return false
      // On a full disk it is made, and stays empty.
      await rm(note, { force: true }).catch(() => {})
      throw error
    },
  )
}

async function readNote(note: string): Promise<string | null> {
  const read = () => readFile(note, 'utf8').catch(() => null)
  for (const begin = performance.now(); performance.now() - begin < longestWriting; await pause(20)) {
    const text = await read()
    if (text !== '') return text
  }
  return read()
}

/** Somebody else may have replaced it by now. What is taken away is looked at first, and put back when it is another one. */
async function removeNote(note: string, expected: string): Promise<void> {
  const aside = draftOf(note)
  const taken = await rename(note, aside).then(
    () => readFile(aside, 'utf8'),
    () => null,
  )
  if (taken !== null && taken !== expected) await makeNote(note, taken)
  await rm(aside, { force: true })
}

async function askForId(address: string): Promise<unknown> {
  try {
    const response = await fetch(`${address}/health`, { signal: AbortSignal.timeout(longestAnswer) })
    return ((await response.json()) as { serverId?: unknown }).serverId
  } catch {
    return null
  }
}
