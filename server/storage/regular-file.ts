import { readFile, stat } from 'node:fs/promises'
import { HttpFailure } from '../http/failure'

/**
 * For files that a repository brings along. One that is a pipe or a device, or a link to one, may never end: reading a few
 * of them would hold up every other file of this process for good.
 */
export async function readRegularFile(path: string): Promise<Buffer<ArrayBuffer>> {
  const stats = await stat(path)
  // For a folder the system itself says that it can't be read.
  if (!stats.isFile() && !stats.isDirectory()) throw new HttpFailure(409, `${path} is not an ordinary file.`)
  return readFile(path)
}
