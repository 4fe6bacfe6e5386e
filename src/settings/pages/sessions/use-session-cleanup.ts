import { useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import {
  countExpiredSessions,
  runSessionRetention,
  useSessionRetention,
  type RetentionSettings,
} from '../../../sessions/operations/session-retention'
import { useUIStore } from '../../../shell/ui-store'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { toast } from '../../../ui/toast'

export const amountOf = (count: number) => byCount(count, 'one', 'many')

type SessionCleanup = Pick<ReturnType<typeof useSessionRetention>, 'isRunning' | 'status' | 'action'> & {
  /** How many sessions are old enough now. */
  count: number
  isDaily: boolean
  change: (changed: RetentionSettings) => Promise<void>
  /** How often the user has taken a change back: fields have to show the old value again. */
  refusals: number
  switchDaily: (isOn: boolean) => Promise<void>
  cleanUpNow: () => Promise<void>
}

/** What can be done with old sessions. None goes before the user has seen how many do. */
export function useSessionCleanup(): SessionCleanup {
  const { t } = useI18n()
  const {
    candidates: { length: count },
    isRunning,
    status,
    action,
  } = useSessionRetention({ autoRun: false })
  const isDaily = useUIStore((state) => state.autoDeleteEnabled)
  const [refusals, setRefusals] = useState(0)
  const isChangeAsked = useRef(false)

  function ask(number: number, chosen: typeof action, daily: boolean): Promise<boolean> {
    const isDeletion = chosen === 'delete'
    return confirmQuestion.ask({
      title: t(`settings.morvalen.sessionRetention.question.${chosen}.${amountOf(number)}`, { count: number }),
      message: [
        isDeletion && t('settings.morvalen.sessionRetention.question.deleteWarning'),
        daily && t('settings.morvalen.sessionRetention.question.daily'),
      ]
        .filter(Boolean)
        .join(' '),
      action: t(`settings.morvalen.sessionRetention.option.${chosen}`),
      destructive: isDeletion,
    })
  }

  async function cleanUp(): Promise<void> {
    try {
      const {
        action: done,
        completedIds: { length: completed },
        failedIds: { length: failed },
      } = await runSessionRetention({ force: true })
      const result = done === 'delete' ? 'deleted' : 'archived'
      if (completed > 0) toast.success(t(`settings.morvalen.sessionRetention.toast.${result}.${amountOf(completed)}`, { count: completed }))
      if (failed > 0) toast.error(t(`settings.morvalen.sessionRetention.toast.failed.${amountOf(failed)}`, { count: failed }))
    } catch {
      toast.error(t('settings.morvalen.sessionRetention.manualCleanup.loadFailed'))
    }
  }

  return {
    isRunning,
    status,
    action,
    count,
    isDaily,
    refusals,
    /** While sessions go every day, a change may take more of them than the user has in mind. */
    async change(changed) {
      // A field tells its value once more when the question takes the focus from it.
      if (isChangeAsked.current) return
      const expired = isDaily ? countExpiredSessions(changed) : 0
      isChangeAsked.current = expired > 0
      const isMeant = expired === 0 || (await ask(expired, changed.sessionRetentionAction ?? action, true))
      isChangeAsked.current = false
      if (!isMeant) return setRefusals((number) => number + 1)
      useUIStore.setState(changed)
      if (expired > 0) await cleanUp()
    },
    async switchDaily(isOn) {
      const isDue = isOn && count > 0
      if (isDue && !(await ask(count, action, true))) return
      const pass = isDue ? cleanUp() : null
      useUIStore.setState({ autoDeleteEnabled: isOn })
      await pass
    },
    async cleanUpNow() {
      if (await ask(count, action, false)) await cleanUp()
    },
  }
}
