/*
 * Edits, saves and runs the single command stored for a project. The typed text lives here as a
 * draft, while the stored command and its last status come from the parent. Submitting sends a
 * PATCH if the text has changed, then a POST to the run path if there is a command. Each answer
 * goes up through `onChanged`, so the row shows the new state once the parent passes it back as
 * `known`.
 */
import { useState, type FormEvent } from 'react'
import { variableNames, type VariableNames } from '../../contract/environment-variables'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { SettingsCardRow } from '../../kit/settings/settings-card'

type VariablesCommandRowProps = { address: string; known: VariableNames; onChanged: (known: VariableNames) => void }

/** A command of the user's that prints more variables for the project. It runs only when they say so. */
export function VariablesCommandRow({ address, known: { command, status }, onChanged }: VariablesCommandRowProps) {
  const { t } = useI18n()
  const stored = command ?? ''
  // Null means untouched, so the field follows the stored command. An empty string means the user
  // has cleared it, which is why `text` uses `??` and not `||`.
  const [draft, setDraft] = useState<string | null>(null)
  const [isRunning, setRunning] = useState(false)
  const text = draft ?? stored
  const wanted = text.trim()
  const isChanged = wanted !== stored
  const label = t('settings.projects.environment.command.label')

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault()
    // Enter can submit the form even while the button is hidden, as it is when nothing is stored
    // and nothing typed.
    if (isRunning || (!isChanged && !stored)) return
    const runtime = captureRuntime()
    const call = async (path: string, body?: object) => {
      onChanged(await callServer(path, variableNames, { method: body ? 'PATCH' : 'POST', body }))
    }
    setRunning(true)
    // Names the step in progress for the catch below. It changes once the save is through, so the
    // toast tells a failed save from a failed run.
    let failure = t('settings.projects.environment.saveFailed')
    try {
      // An emptied field is sent as null, and the run below is then skipped.
      if (isChanged) await call(address, { command: wanted || null })
      // Comes after the save: if that fails, the typed text stays in the field. If only the run
      // fails, the command is already saved.
      setDraft(null)
      failure = t('settings.projects.environment.runFailed')
      if (wanted) await call(`${address}/run`)
    } catch (error) {
      if (runtime.isCurrent()) toast.error(failure, { description: describeFailure(error) })
    }
    setRunning(false)
  }

  // With 'a' stored, typing 'b' gives saveAndRun, clearing the field gives remove, and 'a ' gives
  // runAgain because the text is trimmed first.
  const action = isRunning ? 'running' : !isChanged ? 'runAgain' : wanted ? 'saveAndRun' : 'remove'
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.projects.environment.command.info')}
      footer={
        <form data-unsaved={isChanged} className="flex flex-wrap items-center gap-2 pb-1" onSubmit={(event) => void submit(event)}>
          <Input
            dir="ltr"
            aria-label={label}
            placeholder="direnv export json"
            value={text}
            readOnly={isRunning}
            className="flex-[1_1_16rem] font-mono"
            onChange={(event) => setDraft(event.target.value)}
          />
          {(isChanged || stored) && (
            <Button type="submit" variant="outline" disabled={isRunning}>
              {t(`settings.projects.environment.command.${action}`)}
            </Button>
          )}
          {status && !isRunning && !isChanged && (
            <p role="status" className={`w-full text-meta ${status.state === 'failed' ? 'text-error' : 'text-muted-foreground'}`}>
              {describeStatus(status, t)}
            </p>
          )}
        </form>
      }
    />
  )
}

function describeStatus(status: NonNullable<VariableNames['status']>, t: Translate): string {
  if (status.state === 'applied') {
    const amount = byCount(status.count, 'appliedSingle', 'appliedPlural')
    return t(`settings.projects.environment.status.${amount}`, { count: status.count })
  }
  // Any reason but 'exit' is itself the last part of the translation key, so a new reason needs a
  // text of that name.
  if (status.reason !== 'exit') return t(`settings.projects.environment.status.${status.reason}`)
  // Compared with undefined because an exit code of 0 is falsy too.
  if (status.exitCode === undefined) return t('settings.projects.environment.status.stopped')
  return t('settings.projects.environment.status.exitCode', { code: status.exitCode })
}
