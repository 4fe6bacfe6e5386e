/*
 * Shows a switch for one Linear preference that is kept on the server. It reads the value on
 * mounting and after each "try again", and writes it when the switch is turned. The switch moves
 * at once and is then set by the server's answer, or put back if the call fails.
 */
import { useEffect, useId, useState } from 'react'
import { linearPreferencesSchema } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { FailureLine } from '../../ui/load-failure'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'

/** `change`: left out to read them only. */
async function callAboutComments(change?: { sessionComments: boolean }): Promise<boolean> {
  // Without a change this is undefined, and callServer gets no method or body from here.
  const call = change && { method: 'PUT', body: change }
  return (await callServer('/api/linear/preferences', linearPreferencesSchema, call)).sessionComments
}

/** Whether colleagues read on an issue that a session works on it. */
export function LinearCommentsRow() {
  const { t } = useI18n()
  const id = useId()
  /** Null until the server has told. */
  const [isOn, setOn] = useState<boolean | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    // Cleared on unmounting and before the next attempt, so that a late answer cannot write over a
    // newer one.
    let isShown = true
    callAboutComments().then(
      (found) => isShown && (setOn(found), setProblem(null)),
      (error: unknown) => isShown && setProblem(explainFailure(error)),
    )
    return () => {
      isShown = false
    }
  }, [attempt])
  const change = async (sessionComments: boolean) => {
    setBusy(true)
    setOn(sessionComments)
    // The answer counts, not the wish. On failure the opposite of the wish is the former value,
    // because the switch is disabled while the value is unknown or a call is running.
    await callAboutComments({ sessionComments }).then(setOn, (error: Error) => {
      setOn(!sessionComments)
      toast.error(explainFailure(error))
    })
    setBusy(false)
  }
  // Only a failed read replaces the row; a failed change is a toast. The problem stays on screen
  // during a new attempt and goes once that succeeds.
  if (problem)
    return (
      <FailureLine className="px-3.5 py-2.5" onTryAgain={() => setAttempt(attempt + 1)}>
        {problem}
      </FailureLine>
    )
  return (
    <SettingsCardRow
      settingsItem="integrations.linear.session-comments"
      labelId={`${id}label`}
      label={t('settings.integrations.linear.sessionComments.label')}
      descriptionId={`${id}hint`}
      description={t('settings.integrations.linear.sessionComments.info')}
    >
      <ToggleSwitch
        checked={isOn ?? false}
        disabled={isOn === null || isBusy}
        aria-labelledby={`${id}label`}
        aria-describedby={`${id}hint`}
        onCheckedChange={(next) => void change(next)}
      />
    </SettingsCardRow>
  )
}
