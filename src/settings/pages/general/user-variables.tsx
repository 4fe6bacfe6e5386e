/*
 * Shows the user's environment variables and, after a change, a row that offers to restart
 * OpenCode. The variables card counts the changes; that count is the key of the restart row, so
 * another change mounts a fresh row. An OpenCode that this server did not start gets a note
 * instead.
 */
import { useState } from 'react'
import { restartOpenCode } from '../../../config/opencode/restart-opencode'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { VariablesCard } from '../../variables/variables-card'

/** `restarts`: how often OpenCode was started anew elsewhere on the page. */
export function UserVariables({ restarts }: { restarts: number }) {
  const { t } = useI18n()
  return (
    <VariablesCard
      address="/api/config/environment"
      title={t('settings.environment.user.title')}
      description={t('settings.environment.user.description')}
      settingsItem="general.environment-variables"
    >
      {({ known, changes }) => {
        if (known.isOpenCodeForeign) return <SettingsCardRow label={t('settings.environment.user.external')} />
        // Each change needs another start.
        return changes > 0 && <RestartRow key={changes} restarts={restarts} />
      }}
    </VariablesCard>
  )
}

function RestartRow({ restarts }: { restarts: number }) {
  const { t } = useI18n()
  // Keeps the count from when the row was mounted. If it was 2 and a restart elsewhere makes it 3,
  // the row disappears, because that start covers the change too.
  const [before] = useState(restarts)
  const [state, setState] = useState<'needed' | 'running' | 'done'>('needed')
  if (state === 'done' || restarts !== before) return null
  const restart = async () => {
    setState('running')
    // A failed restart brings the button back for another try.
    setState((await restartOpenCode(t)) ? 'done' : 'needed')
  }
  return (
    <SettingsCardRow label={t('settings.environment.user.restartNote')}>
      <Button variant="outline" size="sm" disabled={state === 'running'} onClick={() => void restart()}>
        {t('settings.environment.user.restart')}
      </Button>
    </SettingsCardRow>
  )
}
