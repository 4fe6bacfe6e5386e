import { fewAtATime } from '../../lib/in-turn'
import { getRuntimeApis } from '../../runtime/apis'

/** Of more files, the last ones count. */
export const mostFiles = 200

/** When these files were last written, in milliseconds. What is not there is left out. */
export async function readChangeTimes(directory: string, paths: readonly string[]): Promise<Map<string, number>> {
  const inTurn = fewAtATime(6)
  const read = async (path: string) => {
    const { mtimeMs } = await getRuntimeApis()!.files!.statFile!(path, { directory, optional: true })
    return mtimeMs === undefined ? [] : [[path, mtimeMs] as const]
  }
  const times = await Promise.all(
    paths.slice(-mostFiles).map((path) => {
      return inTurn(() => read(path).catch(() => []))
    }),
  )
  return new Map(times.flat())
}
