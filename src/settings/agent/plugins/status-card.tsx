import { type PluginEntry, type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { toast } from '../../../ui/toast'
import { SettingsCard, SettingsCardRow } from '../../kit/settings-card'
import { mayInterrupt } from '../kit/editing/interruption'
import { tellWriteResult } from '../kit/editing/write-result'
import { type PluginStatus, usePluginStatus } from './plugin-status'

/** How a plugin does, and the newer version if there is one. */
export function StatusCard({ item }: { item: PluginEntry | PluginFile }) {
  const { t } = useI18n()
  const { tone, label, reason, update, isUpdating } = usePluginStatus(item)
  const isLooking = usePluginsStore((state) => state.isLoadingRegistry || state.isCheckingUpdates)
  const isPackage = 'spec' in item && item.parsedKind === 'npm'
  const runUpdate = async (known: NonNullable<PluginStatus['update']>) => {
    const runtime = captureRuntime()
    if (!(await mayInterrupt(t, t('settings.plugins.update.action')))) return
    const { updateToLatest, updatePackage } = usePluginsStore.getState()
    const result = known.kind === 'registry' ? await updateToLatest(item.id) : { ok: await updatePackage(known.target) }
    if ('reloadFailed' in result) tellWriteResult(result, t)
    if (!result.ok && runtime.isCurrent()) toast.error(t('settings.plugins.update.failed'))
  }
  const look = async () => {
    const runtime = captureRuntime()
    const { loadRegistryInfo, checkUpdates } = usePluginsStore.getState()
    const answers = await Promise.all([loadRegistryInfo({ force: true }), checkUpdates()])
    // Not every OpenCode can look itself.
    if (!answers.includes(true) && runtime.isCurrent()) toast.error(t('settings.plugins.toast.refreshFailed'))
  }
  return (
    <SettingsCard>
      <SettingsCardRow
        label={<span role="status" className="flex items-center gap-2">{t('settings.plugins.status.title')}<StatusBadge tone={tone}>{t(label)}</StatusBadge></span>}
        description={reason && <span className="whitespace-pre-line wrap-anywhere">{'key' in reason ? t(reason.key) : reason.text}</span>}
      >
        {update ? (
          <Button size="sm" disabled={isUpdating} onClick={() => void runUpdate(update)}>
            {isUpdating ? t('settings.plugins.update.running')
              : update.kind === 'registry' ? t('settings.plugins.update.actionTo', { version: update.version })
                : t('settings.plugins.update.action')}
          </Button>
        ) : isPackage && (
          <Button variant="outline" size="sm" disabled={isLooking} onClick={() => void look()}>{t('settings.plugins.sidebar.actions.refresh')}</Button>
        )}
      </SettingsCardRow>
    </SettingsCard>
  )
}
