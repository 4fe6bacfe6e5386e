import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { getLastPullTime } from './transfers-api'

/**
 * Before files go back to how they were at a time: what a later pull brought into them would go, too. Answers whether to go on;
 * asks only when there was such a pull.
 */
export async function askBesidePull(directory: string, time: number): Promise<boolean> {
  const runtime = captureRuntime()
  const pulledAt = await getLastPullTime(directory).catch(() => null)
  runtime.assertCurrent()
  if (pulledAt === null || pulledAt < time) return true
  return confirmQuestion.ask({
    title: translateNow('gitView.sessions.pulled.title'),
    message: translateNow('gitView.sessions.pulled.message'),
    action: translateNow('gitView.sessions.goOn'),
  })
}
