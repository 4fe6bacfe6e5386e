import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { StartFailure } from '../start-failure'
import { writeFileSafely } from './json-file'

const longestAnswer = 1_000

/**
 * Notes in the data folder which server uses it, and refuses when that is another one: two would overwrite each other's
 * files. Whether the noted server still lives, it tells itself, so a crash leaves nothing behind that must be removed.
 */
export async function claimFolder(dataDirectory: string, address: string, serverId: string): Promise<{ release: () => Promise<void> }> {
  const note = join(dataDirectory, 'running.txt')
  const other = await readFile(note, 'utf8').catch(() => null)
  if (other !== null && (await askForId(other)) === serverId) {
    throw new StartFailure(
      `Morvalen already runs at ${other} with this data folder. Use that one, or choose another folder with MORVALEN_DATA_DIR.`,
    )
  }
  await writeFileSafely(note, address)
  return { release: () => rm(note, { force: true }) }
}

async function askForId(address: string): Promise<unknown> {
  try {
    const response = await fetch(`${address}/health`, { signal: AbortSignal.timeout(longestAnswer) })
    return ((await response.json()) as { serverId?: unknown }).serverId
  } catch {
    return null
  }
}
