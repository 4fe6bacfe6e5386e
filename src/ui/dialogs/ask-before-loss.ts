import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ConfirmDialogOptions } from './confirm-dialog'
import { untilTypingPauses } from '../typing'
import { confirmQuestion } from './confirm-question'

/** The server refused, because something else would be lost by now than the user was told. */
export function isChangedMeanwhile(error: unknown): boolean {
  return isFileSystemError(error) ? error.reason === 'changed' : error instanceof ServerCallError && error.code === 'CHANGED'
}

type Loss<State> = {
  /** What would be lost, as the window knows it now. Null: nothing is left of it. */
  describe: (hasChanged: boolean) => ConfirmDialogOptions | null | Promise<ConfirmDialogOptions | null>
  /** What stands for it on the server. Read as the question opens: what is written from then on counts as a change. */
  readState: () => Promise<State>
  /** Takes the state along. */
  act: (state: State) => Promise<void>
  /** In place of the plain question. */
  ask?: (question: ConfirmDialogOptions) => Promise<boolean>
}

/**
 * Asks before something is lost for good, and does it. What changes while the question stands open is not lost unasked: the user is
 * asked anew. Answers whether it is gone.
 */
export async function askBeforeLoss<State>({ describe, readState, act, ask = confirmQuestion.ask }: Loss<State>): Promise<boolean> {
  const runtime = captureRuntime()
  for (let hasChanged = false; ; hasChanged = true) {
    const question = await describe(hasChanged)
    // Whoever waited for the question may be writing elsewhere by now.
    await untilTypingPauses()
    if (!question || !runtime.isCurrent()) return runtime.isCurrent()
    const reading = readState()
    // Told below, once the user has answered.
    reading.catch(() => {})
    const message = [hasChanged && translateNow('dialog.common.hasChanged'), question.message].filter(Boolean).join('\n\n')
    if (!(await ask({ ...question, message })) || !runtime.isCurrent()) return false
    try {
      const state = await reading
      if (!runtime.isCurrent()) return false
      await act(state)
      return true
    } catch (error) {
      if (!isChangedMeanwhile(error)) throw error
    }
  }
}
