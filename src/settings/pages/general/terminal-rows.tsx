/*
 * Two rows for the terminal: which shell it starts, and whether that shell is started as a login
 * shell. Both read the chosen shell from the UI store, so a new choice in the first row at once
 * changes which answer the second one shows. The list of installed shells comes from the server
 * and is kept only in the first row.
 */
import { useEffect, useState } from 'react'
import { type ShellInfo, shellListSchema } from '../../../contract/terminal'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { useUIStore } from '../../../shell/ui-store'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { RetryNote } from '../../../kit/settings/retry-note'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

export function TerminalShellRow() {
  const { t } = useI18n()
  const chosen = useUIStore((state) => state.terminalShell)
  const [installed, setInstalled] = useState<ShellInfo[]>([])
  const [hasFailed, setFailed] = useState(false)
  // The failure flag also drives the retry: clearing it runs the effect again and asks the server
  // anew. Setting it runs the effect too, but the check stops it there, so a failure does not
  // repeat by itself.
  useEffect(() => {
    if (!hasFailed)
      callServer('/api/terminal/shells', shellListSchema).then(
        ({ shells }) => setInstalled(shells),
        () => setFailed(true),
      )
  }, [hasFailed])
  // "auto" is there before the server answers. With "fish" chosen and nothing loaded yet, the list
  // is "auto" and "fish"; once the server reports "fish", its own entry is used and no second one
  // is added.
  const shells = [{ id: 'auto', name: t('settings.morvalen.visual.option.terminalShell.auto') }, ...installed]
  // A shell of another machine, or one that can't be read about now, stays chosen.
  if (!shells.some(({ id }) => id === chosen)) shells.push({ id: chosen, name: chosen })
  const label = t('settings.morvalen.visual.field.terminalShell')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.visual.field.terminalShellHint')}
      settingsItem="appearance.terminal-shell"
      footer={hasFailed && <RetryNote problem={t('settings.morvalen.visual.field.terminalShellFailed')} onRetry={() => setFailed(false)} />}
    >
      <Select value={chosen} onValueChange={(next) => typeof next === 'string' && useUIStore.getState().setTerminalShell(next)}>
        <SelectTrigger aria-label={label}>
          <SelectValue>{shells.find(({ id }) => id === chosen)?.name}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {shells.map(({ id, name }) => (
            <SelectItem key={id} value={id}>
              {name}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}

/** Each shell keeps its own answer. */
export function TerminalLoginRow() {
  const { t } = useI18n()
  const shell = useUIStore((state) => state.terminalShell)
  const loginShells = useUIStore((state) => state.terminalLoginShells)
  // Taking the shell out first keeps it from being listed twice. With ["zsh", "bash"] stored and
  // "zsh" chosen, switching off stores ["bash"], and switching on again stores ["bash", "zsh"].
  const others = loginShells.filter((id) => id !== shell)
  const label = t('settings.morvalen.visual.field.terminalLoginShell')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.visual.field.terminalLoginShellInfo')}
      settingsItem="appearance.terminal-login-shell"
    >
      <ToggleSwitch
        aria-label={label}
        checked={loginShells.includes(shell)}
        onCheckedChange={(isOn) => useUIStore.getState().setTerminalLoginShells(isOn ? [...others, shell] : others)}
      />
    </SettingsCardRow>
  )
}
