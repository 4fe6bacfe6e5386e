/*
 * Lets the user choose a provider and a mode, collects what that mode needs, and starts the
 * tunnel. The provider, mode and config path are stored settings, while the chosen preset and
 * typed tokens live in the component. On each render the stored choices are matched against what
 * the server offers, and the results, not the raw choices, are used for display and for starting.
 * `start` checks the input, reads the status again, sends what `describeStart` builds and lets
 * `tellStarted` report the outcome. It ends with `onChange`, whether it succeeded or not.
 */
import { useState } from 'react'
import type { TunnelMode, TunnelStart, TunnelStarted } from '../../contract/tunnel'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useSetting } from '../../kit/preferences/setting-values'
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { CommandLine } from '../../ui/command-line'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { toast } from '../../ui/toast'
import { modesOf, nameOfProvider, readTunnelStatus, startTunnel, stopTunnel, type TunnelKnowledge, type TunnelPreset } from './tunnel-api'
import { TunnelPresets } from './tunnel-presets'

/** Choosing who carries the tunnel, and starting it. */
export function StartTunnel({ known, onChange }: { known: TunnelKnowledge; onChange: () => Promise<void> }) {
  const { t } = useI18n()
  const { status, check, providers } = known
  // What the last tunnel left behind. It is shown as the reason for its end, as long as no problem
  // from this component takes its place.
  const { lastWords } = status
  // Until a provider has been chosen, the one named by the server's check applies.
  const [provider = check.provider, setProvider] = useSetting('tunnelProvider')
  const [chosenMode = 'quick', setMode] = useSetting('tunnelMode')
  // Has three states: undefined, null after the field was emptied, and a path. The input is
  // uncontrolled and reads its default value on mounting only, so its `key` changes once the
  // setting is no longer undefined. Without that, a path that arrives later would not appear in
  // the field. The value is stored on blur, trimmed.
  const [configPath, setConfigPath] = useSetting('managedLocalTunnelConfigPath')
  // Taken from the first render only. Later changes to the list are handled where `preset` is
  // worked out below.
  const [presetId, setPresetId] = useState(status.managedRemoteTunnelPresets[0]?.id)
  // Tokens by preset id, so switching between presets does not mix them up. They are held in
  // memory here and sent along with a start even if they were not saved.
  const [typedTokens, setTypedTokens] = useState<Readonly<Record<string, string>>>({})
  // While true, the start button is disabled and a cancel button appears. Cancelling asks the
  // server to stop and ignores a failure of that call. `start` itself goes on waiting for its
  // answer, and the flag is cleared only then.
  const [isStarting, setStarting] = useState(false)
  // Null means none, and then `lastWords` is considered. The alert stays away only if that is
  // undefined, too.
  const [problem, setProblem] = useState<string | null>(null)
  const modes = modesOf(providers, provider)
  // The stored mode may not exist for the present provider: with 'managed-local' stored and only
  // ['quick'] offered, this gives 'quick'. The setting is not overwritten, so the old choice
  // returns with a provider that supports it.
  const mode = modes.includes(chosenMode) ? chosenMode : (modes[0] ?? 'quick')
  // A provider that the check does not mention counts as unavailable, which disables the start
  // button and shows what is to be installed.
  const isAvailable = check.providers[provider]?.available ?? false
  // Falls back to the first preset if the chosen one has been removed. Undefined only if the list
  // is empty.
  const preset = status.managedRemoteTunnelPresets.find(({ id }) => id === presetId) ?? status.managedRemoteTunnelPresets[0]

  // The steps before the first `await` concern the input alone, so an incomplete form is answered
  // without a call to the server.
  const start = async () => {
    // Ends as the last part of a translation key, or as null if all is there. A path of blanks
    // counts as missing. The quick mode needs nothing.
    const missing =
      mode === 'managed-remote' && !preset
        ? 'selectOrAddManagedRemoteFirst'
        : mode === 'managed-local' && !configPath?.trim()
          ? 'configPathRequired'
          : null
    // Returns before `setStarting`, so there is no flag to take back.
    if (missing) return setProblem(t(`settings.morvalen.tunnel.toast.${missing}`))
    setStarting(true)
    setProblem(null)
    // Captured before anything is awaited, so that it stands for the server in use at the click.
    // Taken after the status call, it could already be the next one.
    const runtime = captureRuntime()
    try {
      // Another window may have started one meanwhile, and a second start would throw out whoever came through it.
      const latest = await readTunnelStatus()
      // The next server is not to become public.
      runtime.assertCurrent()
      // If a tunnel is active by now, nothing is started and no message appears. The `onChange` at
      // the end then lets the parent find the running one.
      if (!latest.active)
        tellStarted(await startTunnel(describeStart({ provider, mode, configPath, preset, token: preset && typedTokens[preset.id] })))
    } catch (error) {
      // This one failure has a remedy in the form, so it gets its own text. The others, including
      // one thrown by `assertCurrent`, are explained in general terms.
      const lacksToken = error instanceof ServerCallError && error.code === 'tunnel-token-missing'
      setProblem(
        lacksToken
          ? t('settings.morvalen.tunnel.toast.addManagedRemoteTokenBeforeStarting')
          : explainFailure(error, t('settings.morvalen.tunnel.toast.startFailed')),
      )
    }
    // Reached after success and failure alike, because the `catch` above does not throw again.
    setStarting(false)
    // Whatever became of the answer, the server may be public now.
    await onChange()
  }
  return (
    <SettingsCard
      title={t('settings.morvalen.tunnel.state.idle')}
      description={t('settings.morvalen.tunnel.state.idleInfo')}
      settingsItem="tunnel.state"
    >
      <SettingsCardRow
        label={t('settings.morvalen.tunnel.field.provider')}
        footer={!isAvailable && <MissingProgram {...providers.find((other) => other.provider === provider)} onRetry={onChange} />}
      >
        <Select value={provider} onValueChange={(next) => typeof next === 'string' && setProvider(next)}>
          <SelectTrigger aria-label={t('settings.morvalen.tunnel.field.provider')}>
            <SelectValue>{nameOfProvider(provider)}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {providers.map(({ provider: id }) => (
              <SelectItem key={id} value={id}>
                {nameOfProvider(id)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingsCardRow>
      {modes.length > 1 && (
        <SettingsCardRow label={t('settings.morvalen.tunnel.field.mode')} description={t(`settings.morvalen.tunnel.mode.${mode}.info`)}>
          <SettingsSegmentedControl
            aria-label={t('settings.morvalen.tunnel.field.mode')}
            value={mode}
            options={modes.map((value) => ({ value, label: t(`settings.morvalen.tunnel.mode.${value}`) }))}
            onChange={setMode}
          />
        </SettingsCardRow>
      )}
      {mode === 'managed-local' && (
        <SettingsCardRow
          label={t('settings.morvalen.tunnel.field.configPath')}
          description={t('settings.morvalen.tunnel.field.configPathInfo', { port: status.localPort })}
          footer={
            <Input
              dir="ltr"
              aria-label={t('settings.morvalen.tunnel.field.configPath')}
              placeholder="~/.cloudflared/config.yml"
              defaultValue={configPath ?? ''}
              key={String(configPath === undefined)}
              onBlur={({ target }) => setConfigPath(target.value.trim() || null)}
            />
          }
        />
      )}
      {mode === 'managed-remote' && (
        <TunnelPresets
          status={status}
          chosenId={preset?.id}
          typedTokens={typedTokens}
          onType={(id, token) => setTypedTokens((held) => ({ ...held, [id]: token }))}
          onChoose={setPresetId}
          onChange={onChange}
          isStarting={isStarting}
        />
      )}
      <div className="flex flex-wrap items-center justify-end gap-3 px-3.5 py-2.5">
        {(problem ?? lastWords) !== undefined && (
          <p role="alert" className="min-w-0 grow text-ui text-error wrap-anywhere">
            {problem ?? joinSentences([t('failure.tunnel-ended'), lastWords])}
          </p>
        )}
        {isStarting && (
          <Button variant="ghost" onClick={() => void stopTunnel().catch(() => {})}>
            {t('settings.common.actions.cancel')}
          </Button>
        )}
        <Button disabled={isStarting || !isAvailable} onClick={() => void start()}>
          {t(`settings.morvalen.tunnel.actions.${isStarting ? 'starting' : 'start'}`)}
        </Button>
      </div>
    </SettingsCard>
  )
}

/**
 * What the form holds at the moment of starting. Fields that the mode does not need may be filled,
 * and `describeStart` leaves them out.
 */
type Wish = {
  provider: string
  mode: TunnelMode
  configPath: string | null | undefined
  preset: TunnelPreset | undefined
  token: string | undefined
}

/**
 * Sends just the fields that belong to the mode, so a config path stored earlier does not travel
 * with a quick tunnel.
 */
function describeStart({ provider, mode, configPath, preset, token }: Wish): TunnelStart {
  if (mode === 'managed-local') return { provider, mode, configPath }
  // The test for a preset also narrows its type for the lines below. `start` has already turned
  // away a managed remote tunnel without one.
  if (mode === 'quick' || !preset) return { provider, mode }
  return {
    provider,
    mode,
    managedRemoteTunnelPresetId: preset.id,
    managedRemoteTunnelPresetName: preset.name,
    managedRemoteTunnelHostname: preset.hostname,
    // A token that was typed and not saved counts, too.
    ...(token?.trim() && { managedRemoteTunnelToken: token.trim() }),
  }
}

/**
 * The counts are optional in the answer and are taken as 0 if absent. They matter only when a
 * tunnel was replaced, which can still happen if another one starts between the status check and
 * the start.
 */
function tellStarted({ replacedTunnel, revokedBootstrapCount = 0, invalidatedSessionCount = 0 }: TunnelStarted): void {
  if (!replacedTunnel) return void toast.success(translateNow('settings.morvalen.tunnel.toast.linkReady'))
  // Two counts in one sentence need a text for each pairing of singular and plural. One link and
  // three sessions give 'SingleManySessions', two links and one session give
  // 'ManyLinksSingleSession'.
  const key = byCount(
    revokedBootstrapCount,
    byCount(invalidatedSessionCount, 'SingleSingle', 'SingleManySessions'),
    byCount(invalidatedSessionCount, 'ManyLinksSingleSession', 'ManyMany'),
  )
  toast.warning(translateNow(`settings.morvalen.tunnel.toast.replacedTunnel${key}`, { revokedBootstrapCount, invalidatedSessionCount }))
}

/**
 * Its props are spread from a search in the list of providers. If that finds nothing, spreading
 * undefined adds no props, so the name is empty and no command is shown.
 */
function MissingProgram({
  dependency = '',
  installCommand,
  onRetry,
}: {
  dependency?: string
  installCommand?: string
  /**
   * Receives the `onChange` of the card, so looking again takes the same way as any other change.
   */
  onRetry: () => Promise<void>
}) {
  const { t } = useI18n()
  return (
    <div className="flex flex-col items-start gap-2 pb-1 text-ui">
      <p className="flex items-start gap-2">
        <Icon name="information" className="mt-0.5 size-4 shrink-0 text-warning" />
        {t('settings.morvalen.tunnel.state.notAvailable', { dependency })}
      </p>
      {installCommand && <CommandLine command={installCommand} />}
      <Button variant="outline" size="sm" onClick={() => void onRetry()}>
        {t('settings.morvalen.tunnel.actions.lookAgain')}
      </Button>
    </div>
  )
}
