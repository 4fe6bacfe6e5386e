/*
 * Shows the status of one plugin with its notes, and a button that either runs the known update or
 * looks for one. Looking asks the registry and OpenCode at once and then reads the store afresh,
 * since the values of the render are old by then. A found update brings no message, because the
 * card itself changes to offer it.
 */
import { type PluginEntry, type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { toast } from '../../../ui/toast'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { hasUpdate, usePluginStatus } from './plugin-status'
import { describeUpdate, runPluginUpdate } from './run-plugin-update'

/** How a plugin does, and the newer version if there is one. */
export function StatusCard({ item }: { item: PluginEntry | PluginFile }) {
  const { t } = useI18n()
  const { tone, label, reason, logReference, version, isRegistryAway, update, isUpdating } = usePluginStatus(item)
  // Either kind of check disables the button, even one begun elsewhere, as the flags are in the
  // store.
  const isLooking = usePluginsStore((state) => state.isLoadingRegistry || state.isCheckingUpdates)
  // The list of running plugins is read for all at once, so trying again isn't about this item
  // alone.
  const isListUnread = usePluginsStore((state) => state.runtime.kind === 'failed')
  // Only npm entries get the button to look for updates; files, paths and repository addresses
  // don't.
  const isPackage = 'spec' in item && item.parsedKind === 'npm'
  const look = async () => {
    const runtime = captureRuntime()
    const { loadRegistryInfo, checkUpdates } = usePluginsStore.getState()
    // Both run side by side. Only the result of checkUpdates is kept, as the registry's answer is
    // read from the store below.
    const [, isChecked] = await Promise.all([loadRegistryInfo({ force: true }), checkUpdates()])
    // After a change of runtime the answers no longer concern what is on screen, so nothing is
    // said.
    if (!runtime.isCurrent()) return
    const { registryInfo } = usePluginsStore.getState()
    const info = 'spec' in item ? registryInfo[item.spec] : undefined
    // The registry knows the newest version, but only a configuration that names one says which is installed.
    const isCompared = info?.kind === 'npm-ok' && info.currentVersion !== undefined && info.spec.endsWith(`@${info.currentVersion}`)
    if (!isChecked && !isCompared) toast.warning(t('settings.plugins.toast.refreshFailed'))
    else if (!hasUpdate(item)) toast.success(t('settings.plugins.toast.newest'))
  }
  // Absent notes are dropped before joining. The rest get a line each, which the description keeps
  // through whitespace-pre-line.
  const notes = [
    reason && ('key' in reason ? t(reason.key) : reason.text),
    logReference && t('settings.plugins.status.failed.logReference', { reference: logReference }),
    isRegistryAway && t('settings.plugins.registry.badge.network.tooltip'),
  ]
    .filter(Boolean)
    .join('\n')
  // An update takes precedence over looking for one, so the two buttons never stand together.
  return (
    <SettingsCard>
      <SettingsCardRow
        label={
          <span role="status" className="flex items-center gap-2">
            {t('settings.plugins.status.title')}
            <StatusBadge tone={tone}>{t(label)}</StatusBadge>
            {version && <span className="font-normal text-muted-foreground">{t('settings.plugins.status.version', { version })}</span>}
          </span>
        }
        description={notes && <bdi className="whitespace-pre-line wrap-anywhere">{notes}</bdi>}
      >
        {isListUnread && (
          <Button variant="outline" size="sm" onClick={() => void usePluginsStore.getState().loadRuntime()}>
            {t('common.tryAgain')}
          </Button>
        )}
        {update ? (
          <Button size="sm" disabled={isUpdating} onClick={() => void runPluginUpdate(item, update, t)}>
            {isUpdating ? t('settings.plugins.update.running') : describeUpdate(update, t)}
          </Button>
        ) : (
          isPackage && (
            <Button variant="outline" size="sm" disabled={isLooking} onClick={() => void look()}>
              {t('settings.plugins.sidebar.actions.refresh')}
            </Button>
          )
        )}
      </SettingsCardRow>
    </SettingsCard>
  )
}
