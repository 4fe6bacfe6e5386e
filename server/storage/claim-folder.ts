import { randomUUID } from 'node:crypto'
import { chown, mkdir, readdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { StartFailure } from '../start-failure'
import { draftOf, writeFileSafely } from './json-file'

/** A server that is being started itself answers as soon as it stands, which takes its time on a busy machine. */
const longestAnswer = 30_000
/** To take a place in which nobody is. Somebody may have left it just then, and virus scanners hold on to what is new. */
const mostTries = 50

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
  const place = join(dataDirectory, 'running')
  // Older versions know only this note.
  const note = join(dataDirectory, 'running.txt')
  // No two are alike, so whoever removes that of a dead server never hits its successor's.
  const entry = `${randomUUID()} ${encodeURIComponent(address)}`
  const refuseBeside = async (other: string) => {
    // The port is ours, so whoever had it is gone.
    const id = other !== address && (await askForId(other))
    if (!id || id !== (await readServerId())) return
    throw new StartFailure(
      `Morvalen already runs at ${other} with this data folder. Use that one, or choose another folder with MORVALEN_DATA_DIR.`,
    )
  }
  const gone = new Set<string>()
  for (let tries = 1; ; tries += 1) {
    const noted = await readFile(note, 'utf8').catch(() => '')
    // Not when the place is ours: a server that is being started there would wait for us, as we for it.
    if (!gone.has(noted)) await refuseBeside(noted)
    gone.add(noted)
    const failure = await enter(place, entry)
    if (!failure) break
    const others = await readdir(place).catch(() => [])
    if (others.length) tries = 0
    else if (tries === mostTries) throw failure
    else await pause(20)
    for (const other of others) {
      await refuseBeside(readAddress(other))
      gone.add(readAddress(other))
      await rm(join(place, other), { recursive: true, force: true, maxRetries: 5 })
    }
  }

  const leave = async () => {
    await rm(join(place, entry), { force: true })
    await rmdir(place).catch(() => {})
  }
  try {
    await writeFileSafely(note, address)
  } catch (error) {
    await leave()
    throw error
  }
  let isHeld = true
  return {
    async release() {
      // Said a second time, it would concern the note of the next server.
      if (!isHeld) return
      isHeld = false
      await rm(note, { force: true })
      await leave()
    },
  }
}

/**
 * Puts a folder with the entry in it into its place, which no system does while another one with something in it is there. So of
 * servers that are started at the same moment only one gets in. Resolves to what was in the way.
 */
async function enter(place: string, entry: string): Promise<unknown> {
  const draft = draftOf(place)
  try {
    await mkdir(draft, { mode: 0o700 })
    await writeFile(join(draft, entry), '')
    // After a crash of a server that was started with sudo, the owner of the data has to be able to remove it.
    const { uid, gid } = await stat(join(place, '..'))
    await chown(draft, uid, gid).catch(() => {})
    // Windows doesn't replace an empty one, either.
    await rmdir(place).catch(() => {})
    await rename(draft, place)
    return null
  } catch (error) {
    await rm(draft, { recursive: true, force: true })
    return error
  }
}

function readAddress(entry: string): string {
  try {
    return decodeURIComponent(entry.slice(entry.indexOf(' ') + 1))
  } catch {
    return ''
  }
}

async function askForId(address: string): Promise<unknown> {
  try {
    const response = await fetch(`${address}/health`, { signal: AbortSignal.timeout(longestAnswer) })
    return ((await response.json()) as { serverId?: unknown }).serverId
  } catch {
    return null
  }
}
