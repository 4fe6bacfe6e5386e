/*
 * Loads an existing provider into the one draft that the custom provider page draws. It first
 * settles what happens to a draft already there, then reads the configuration and its sources, and
 * replaces the draft only as the last step. A read that fails or comes too late therefore leaves
 * the former draft in place.
 */
import { readProviderSources } from '../../../../config/models/accounts/change-accounts'
import { credentialsOf, type IntegrationRecord } from '../../../../config/models/accounts/integrations'
import { getAccountsDirectory } from '../../../../config/models/accounts/integrations-store'
import { beginCustomProvider, isDraftTyped, useCustomProviderDraft } from '../../../../config/models/custom/draft-store'
import { customProviderFormForEdit } from '../../../../config/models/custom/provider-form'
import type { ProviderRecord } from '../../../../config/models/provider-records'
import { translateNow } from '../../../../i18n/translate-now'
import { opencodeClient } from '../../../../runtime/opencode/client'
import { captureRuntime } from '../../../../runtime/runtime-guard'
import { useUIStore } from '../../../../shell/ui-store'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'
import { toast } from '../../../../ui/toast'

/** Fills the form with a provider. False: it stays as it was. */
export async function editCustomProvider(provider: ProviderRecord, integration: IntegrationRecord | undefined): Promise<boolean> {
  const { id } = provider
  // The same provider is already being edited; reading it again would overwrite what was typed.
  if (useCustomProviderDraft.getState().draft?.edited?.id === id) return true
  if (!(await mayReplaceDraft())) return false
  // Taken before the reads, so that afterwards it can tell whether the runtime has changed
  // meanwhile. An outdated answer is dropped without a message.
  const runtime = captureRuntime()
  try {
    // Makes the form start from the configuration as it is now, not from a cached one.
    opencodeClient.clearConfigCache()
    const directory = getAccountsDirectory()
    const [config, sources] = await Promise.all([opencodeClient.getConfig(directory), readProviderSources(id, directory)])
    if (!runtime.isCurrent()) return false
    const icon = useUIStore.getState().customProviderIcons[id] ?? null
    // An entry in the project goes before the user's when both exist.
    const scope = sources.project.exists ? ('project' as const) : ('user' as const)
    const hasKey = credentialsOf(integration).length > 0 || Boolean(provider.settings?.apiKey)
    const form = customProviderFormForEdit(provider, config.providers?.[id], sources[scope].entry, icon)
    beginCustomProvider({ ...form, scope }, { id, scope, hasKey })
    return true
  } catch (error) {
    toast.failure(translateNow('settings.providers.page.custom.readFailed'), error)
    return false
  }
}

/** The page has room for one form only. */
export async function mayReplaceDraft(): Promise<boolean> {
  const { draft } = useCustomProviderDraft.getState()
  // An untyped draft may be replaced without asking.
  if (!draft || !isDraftTyped(draft)) return true
  return confirmQuestion.ask({
    title: translateNow('settings.providers.page.custom.discardQuestion'),
    message: translateNow('settings.providers.page.custom.replaceMessage'),
    action: translateNow('settings.providers.page.custom.discard'),
    destructive: true,
  })
}
