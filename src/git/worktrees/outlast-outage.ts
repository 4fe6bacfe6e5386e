import { pause } from '../../lib/pause'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { whenOpenCodeAnswers } from '../../sessions/sending/await-connection'

const timeToReconnect = 1_000
/** Each only once the server answers again. What fails so often has another reason. */
const mostTries = 30

/**
 * Does it again when the way to the server was lost, as messages wait for it. The server may have done it all the same, with only the
 * answer lost, so a change names its request.
 */
export async function outlastOutage<Result>(action: () => Promise<Result>): Promise<Result> {
  const runtime = captureRuntime()
  for (let tries = 1; ; tries += 1) {
    try {
      return await action()
    } catch (error) {
      if (!isTransientNetworkError(error) || tries === mostTries) throw error
      await pause(timeToReconnect)
      runtime.assertCurrent()
      await whenOpenCodeAnswers(runtime.runtimeKey)
    }
  }
}
