import { useEffect, useState } from 'react'
import { formatElapsed } from '../../../i18n/durations'
import { useI18n } from '../../../i18n/i18n-provider'
import { capitalize } from '../../../lib/capitalize'
import { useSecondTick } from '../../../ui/use-ticker'
import type { SessionWorkingRecord } from './status-row-state'

const shortestDisplayTime = 900
/** In milliseconds. On most lines a message has arrived before anybody could read that it is on its way. */
export const shortestSending = 1_500

/** The sentence that says what the agent is doing. */
export function useStatusLine(working: SessionWorkingRecord): string {
  const { statusText, isGenericStatus, isWaitingForUser, retryInfo, sendingSince = Infinity, modelName } = working
  const { t, locale } = useI18n()
  // An agent that waits is told of at once, and no longer than it does.
  const steady = useSteadyText(isWaitingForUser ? t('chat.statusRow.activity.working') : statusText, isGenericStatus)
  const status = isWaitingForUser ? statusText : steady
  const seconds = useCountdown(retryInfo?.next ?? 0)
  const isSending = useSecondTick(sendingSince < Infinity) - sendingSince >= shortestSending
  if (isSending) return t('chat.statusRow.sending')
  if (!retryInfo) return modelName ? t('chat.statusRow.modelStatus', { model: modelName, status }) : capitalize(status, locale)
  const line = seconds > 0 ? t('chat.statusRow.retryingIn', { duration: formatElapsed(seconds * 1000) }) : t('chat.statusRow.retrying')
  return retryInfo.attempt > 1 ? t('chat.statusRow.retryAttempt', { line, attempt: retryInfo.attempt }) : line
}

/** Quick tools follow each other faster than anybody reads. A phrase that says nothing never replaces one that does. */
function useSteadyText(text: string, isGeneric: boolean): string {
  const [shown, setShown] = useState(() => ({ text, since: isGeneric ? 0 : Date.now() }))
  useEffect(() => {
    if (isGeneric || text === shown.text) return undefined
    const wait = Math.max(0, shown.since + shortestDisplayTime - Date.now())
    const timer = setTimeout(() => setShown({ text, since: Date.now() }), wait)
    return () => clearTimeout(timer)
  }, [text, isGeneric, shown])
  return shown.text
}

/** Rounded down, since the last tick is up to a second old. */
function useCountdown(until: number): number {
  return Math.max(0, Math.floor((until - useSecondTick(until > 0)) / 1000))
}
