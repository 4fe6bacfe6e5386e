import { create } from 'zustand'
import { translateNow } from '../../i18n/translate-now'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { toast } from '../../ui/toast'

export type AnswerState = 'open' | 'sending' | 'failed' | 'sent'

const longestWait = 20_000

/** By request, not by card: the same request may show twice, or again after a look at another session. */
const useAnswerStates = create<Readonly<Record<string, AnswerState>>>()(() => ({}))

registerRuntimeReset('caches', () => useAnswerStates.setState({}, true))

export function useAnswerState(requestId: string): AnswerState {
  return useAnswerStates((states) => states[requestId] ?? 'open')
}

export function isAnswerable(state: AnswerState): boolean {
  return state === 'open' || state === 'failed'
}

/** Sends unless an answer is on its way or has arrived. `send` answers whether the request still waited. Rejects as it does. */
export async function answerOnce(requestId: string, send: () => Promise<boolean>): Promise<void> {
  if (!isAnswerable(useAnswerStates.getState()[requestId] ?? 'open')) return
  useAnswerStates.setState({ [requestId]: 'sending' })
  // A connection that is lost without a word must not lock the request. A second answer is safe: OpenCode takes only one.
  const timer = setTimeout(() => useAnswerStates.setState({ [requestId]: 'failed' }), longestWait)
  try {
    // Nobody must believe that their "no" counted when another window had said "yes".
    if (!(await send())) toast.info(translateNow('chat.requests.alreadySettled'))
    useAnswerStates.setState({ [requestId]: 'sent' })
  } catch (error) {
    useAnswerStates.setState({ [requestId]: 'failed' })
    throw error
  } finally {
    clearTimeout(timer)
  }
}
