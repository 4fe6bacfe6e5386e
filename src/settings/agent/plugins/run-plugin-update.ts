/*
 * Words an available update and carries it out, for the list and the status card alike. The
 * update's kind chooses the store action: one for a version from the registry, another for the
 * running package.
 */
import { type PluginEntry, type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import type { Translate } from '../../../i18n/translate'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { toast } from '../../../ui/toast'
import { mayInterrupt } from '../kit/editing/interruption'
import { tellWriteResult } from '../kit/editing/write-result'
import type { PluginStatus } from './plugin-status'

type PluginUpdate = NonNullable<PluginStatus['update']>

export function describeUpdate(update: PluginUpdate, t: Translate): string {
  return update.kind === 'registry'
    ? t('settings.plugins.update.actionTo', { version: update.version })
    : t('settings.plugins.update.action')
}

/** Says itself when it fails. */
export async function runPluginUpdate(item: PluginEntry | PluginFile, update: PluginUpdate, t: Translate): Promise<void> {
  // Captured before the first await, so a failure isn't announced after the runtime has changed.
  const runtime = captureRuntime()
  if (!(await mayInterrupt(t, t('settings.plugins.update.action')))) return
  const { updateToLatest, updatePackage } = usePluginsStore.getState()
  // updatePackage gives a bare flag, wrapped here so that both ways can be checked by ok.
  const result = update.kind === 'registry' ? await updateToLatest(item.id) : { ok: await updatePackage(update.target) }
  // The wrapped flag lacks this field and is passed over.
  if ('reloadFailed' in result) tellWriteResult(result, t)
  if (!result.ok && runtime.isCurrent()) toast.error(t('settings.plugins.update.failed'))
}
