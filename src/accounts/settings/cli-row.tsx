/*
 * A switch that tells the server whether to count the account of a host's command-line tool. It
 * keeps no value of its own: `isUsed` comes from the parent, and just the busy state is held here.
 * After a refused change it therefore still shows the value from before, beside a toast.
 */
import { useId, useState } from 'react'
import type { SourceControlInstance } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { explainFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { callAboutAccounts, hostNameOf } from '../accounts-store'

/**
 * By provider, for texts that name the tool.
 */
export const cliNames = { github: 'gh', gitlab: 'glab' }

/** Whether the account that the host's command-line tool is signed in with on the server's machine counts here, too. */
export function CliRow({ host: { provider, instance }, isUsed }: { host: SourceControlInstance; isUsed: boolean }) {
  const { t } = useI18n()
  const id = useId()
  const [isBusy, setBusy] = useState(false)
  // Fills both the label and the hint; for GitLab, `tool` is 'glab'.
  const names = { tool: cliNames[provider], host: hostNameOf({ provider, instance }) }
  const change = async (next: boolean) => {
    setBusy(true)
    // `as const` keeps the method as the literal 'POST' instead of widening it to a string.
    const call = { method: 'POST', body: { provider, instance, isUsed: next } } as const
    // Catching here lets the next line run after a failure too, so the switch can be used again.
    await callAboutAccounts({ provider, instance }, '/cli', call).catch((error: unknown) => toast.error(explainFailure(error)))
    setBusy(false)
  }
  return (
    <SettingsCardRow
      labelId={`${id}label`}
      label={t('settings.integrations.cli.label', names)}
      descriptionId={`${id}hint`}
      description={t('settings.integrations.cli.hint', names)}
    >
      <ToggleSwitch
        checked={isUsed}
        disabled={isBusy}
        aria-labelledby={`${id}label`}
        aria-describedby={`${id}hint`}
        onCheckedChange={(next) => void change(next)}
      />
    </SettingsCardRow>
  )
}
