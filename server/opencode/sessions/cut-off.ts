import type { SessionMessageInfo } from '@opencode/client'
import { pause } from '../../../src/lib/pause'

/** In milliseconds. The end of a turn is written down a moment after its last word. */
const settlingTime = 2_000

const turnMarks: readonly string[] = ['user', 'assistant', 'idle'] satisfies SessionMessageInfo['type'][]

/**
 * Of a session at rest: whether its last turn has ended with OpenCode itself. Behind what was brought to its end stands how it ended,
 * behind a prompt also where no word of the answer had come.
 * `readNewest`: its messages, the newest first.
 */
export async function wasCutOff(readNewest: () => Promise<readonly SessionMessageInfo[]>): Promise<boolean> {
  const hasNoEnd = async () => {
    const newest = (await readNewest()).find(({ type }) => turnMarks.includes(type))
    return newest !== undefined && newest.type !== 'idle'
  }
  if (!(await hasNoEnd())) return false
  await pause(settlingTime)
  return hasNoEnd()
}
