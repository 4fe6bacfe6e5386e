import { fileStatSchema } from '../../contract/files'
import { fewAtATime } from '../../lib/in-turn'
import { runtimeFetch } from '../../runtime/request'

/** Of more files, the last ones count. */
export const mostFiles = 200

/** When these files were last written, in milliseconds. What is not there is left out. */
export async function readChangeTimes(directory: string, paths: readonly string[]): Promise<Map<string, number>> {
  const inTurn = fewAtATime(6)
  const read = async (path: string) => {
    const response = await runtimeFetch('/api/fs/stat', { query: { path, directory, optional: 'true' }, cache: 'no-store' })
    return fileStatSchema.parse(await response.json()).mtimeMs
  }
  const times = await Promise.all(paths.slice(-mostFiles).map((path) => {
    return inTurn(() => read(path).then((time): [string, number][] => [[path, time]], () => []))
  }))
  return new Map(times.flat())
}
