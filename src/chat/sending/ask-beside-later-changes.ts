import { translateNow } from '../../i18n/translate-now'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { fewAtATime } from '../../lib/in-turn'
import { pathBaseName, resolvePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import type { MessageRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'

/** In milliseconds: not every disk counts time as finely as OpenCode. */
const tolerance = 1_000
const mostFiles = 200
const mostNames = 3

/**
 * Files that these messages changed go back as a whole, with what the user or a pull has written into them since. Answers whether to
 * go on; asks only when there is such a file. `marker`: what stands from this message on is taken back already, with its files.
 */
export async function askBesideLaterChanges(directory: string, messages: readonly MessageRecord[], marker?: string): Promise<boolean> {
  const runtime = captureRuntime()
  const cut = marker ? messages.findIndex(({ id }) => id === marker) : -1
  const changedAt = new Map<string, number>()
  messages.forEach((message, index) => {
    if (message.role !== 'assistant') return
    const time = cut >= 0 && index >= cut ? Infinity : message.time.completed
    for (const file of message.snapshot?.files ?? []) changedAt.set(resolvePath(directory, file), time ?? Infinity)
  })
  const inTurn = fewAtATime(6)
  const later = await Promise.all([...changedAt].slice(-mostFiles).map(([path, time]) => inTurn(async () => {
    const stats = await getRuntimeApis()?.files?.statFile?.(path, { directory }).catch(() => null)
    return (stats?.mtimeMs ?? 0) > time + tolerance ? [pathBaseName(path)] : []
  })))
  runtime.assertCurrent()
  const names = later.flat().map(revealHiddenCharacters)
  if (names.length === 0) return true
  const files = names.length > mostNames ? `${names.slice(0, mostNames).join(', ')}, …` : names.join(', ')
  return confirmQuestion.ask({
    title: translateNow('chat.revert.changed.title'),
    message: translateNow('chat.revert.changed.message', { files }),
    action: translateNow('gitView.sessions.goOn'),
  })
}
