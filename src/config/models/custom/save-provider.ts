/*
 * Saves the draft of a custom provider in a fixed order: the configuration first, then the key,
 * then a first request that shows whether the service answers. The draft store links the steps:
 * `isSaving` keeps a second save out, and once the configuration is written, `edited` turns a
 * further try into a change of the same provider. The captured runtime is checked after waits, so
 * that a key goes to no other server than the one it was typed for. A complaint about the first
 * request only warns, while a thrown error leaves the form open.
 */
import type { ConfigScope } from '../../../contract/config'
import { translateNow } from '../../../i18n/translate-now'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { explainFailure } from '../../../sessions/describe-failure'
import { useUIStore } from '../../../shell/ui-store'
import { toast } from '../../../ui/toast'
import { refreshProviders } from '../accounts/change-accounts'
import { connectWithKey, hideKey, tryProvider } from '../accounts/connect-with-key'
import { findKeyMethod, listIntegrations } from '../accounts/integrations'
import { writeConfiguration } from '../../config-writes'
import { changeDraft, discardDraft, useCustomProviderDraft } from './draft-store'
import type { CustomProviderSaveRequest } from './provider-form'

/** Where the provider is written to. `formerScope`: where it was until now. */
type Place = { directory: string | null; scope: ConfigScope; formerScope?: ConfigScope; isNew: boolean }

/** Writes the provider, then its key. Answers whether both are done; what isn't stands in the draft. */
export async function saveCustomProvider(request: CustomProviderSaveRequest): Promise<boolean> {
  const runtime = captureRuntime()
  const { draft } = useCustomProviderDraft.getState()
  // Nothing is awaited between this check and setting `isSaving`, so two quick calls can't both
  // get through.
  if (!draft || draft.isSaving) return false
  const { providerID, name, icon, apiKey } = request
  const { directory, edited, form } = draft
  // This is the place for the later write of the key, when the provider already exists. The first
  // write adds `formerScope` and the real `isNew` to it.
  const place = { directory, scope: form.scope, isNew: false }
  changeDraft({ isSaving: true, keyProblem: null })
  try {
    const needsRestart = await writeProvider(request, { ...place, formerScope: edited?.scope, isNew: !edited })
    // OpenCode may have started anew meanwhile, and the key is for no other server.
    runtime.assertCurrent()
    saveIcon(providerID, icon)
    // Whatever becomes of the key, the next try changes this provider.
    changeDraft({ edited: { id: providerID, scope: form.scope, hasKey: edited?.hasKey ?? false }, initialForm: form })
    if (needsRestart) toast.warning(translateNow('settings.morvalen.opencodeCli.restart.external'))
    // With a key, `giveKey` makes the first request itself. Without one, a provider that needs a
    // restart isn't tried, as OpenCode doesn't know it yet.
    const complaint = apiKey ? await giveKey(request, apiKey, place) : needsRestart ? null : await tryProvider(providerID, directory)
    runtime.assertCurrent()
    await refreshProviders()
    if (complaint)
      toast.warning(translateNow('settings.providers.page.toast.firstRequestFailed', { provider: name }), { description: complaint })
    else toast.success(translateNow('settings.providers.page.toast.customProviderSaved', { provider: name }))
    discardDraft()
    return true
  } catch (error) {
    // After a switch the failure belongs to the former server and the store may hold another
    // draft, so nothing is changed or shown.
    if (!runtime.isCurrent()) return false
    changeDraft({ isSaving: false })
    // The provider itself is written by now, so the list is refreshed here, too: the error skipped
    // the refresh above.
    if (error instanceof KeyNotTakenError) {
      changeDraft({ keyProblem: error.message })
      await refreshProviders()
      return false
    }
    console.error('Failed to save custom provider:', error)
    toast.failure(translateNow('settings.providers.page.toast.customProviderSaveFailed'), error)
    return false
  }
}

/** Answers whether OpenCode learns of it only after a restart. */
async function writeProvider({ providerID, config }: CustomProviderSaveRequest, { directory, ...place }: Place): Promise<boolean> {
  // Scopes and `isNew` travel in the body, the directory beside it.
  const { requiresManualRestart = false } = await writeConfiguration('/api/provider', {
    method: 'PUT',
    directory,
    body: { providerID, ...place, config },
    notice: translateNow('settings.providers.page.custom.restarting'),
    reload: refreshProviders,
  })
  return requiresManualRestart
}

/**
 * Sets a key that failed after the provider was written apart from a provider that couldn't be
 * written.
 */
class KeyNotTakenError extends Error {}

/** Answers what the provider has against a first request with it. */
async function giveKey(request: CustomProviderSaveRequest, apiKey: string, place: Place): Promise<string | null> {
  const runtime = captureRuntime()
  const { providerID: providerId } = request
  const keyNotTaken = (error: unknown) => Promise.reject(new KeyNotTakenError(explainFailure(error)))
  const integrationID = await findKeyKeeper(providerId, place.directory).catch(keyNotTaken)
  // Stands outside the `catch` above, so that a switch of the server isn't reported as a problem
  // with the key.
  runtime.assertCurrent()
  if (integrationID === null) {
    // Sends nothing but the key as configuration; the rest was written just before.
    const withKey = { ...request, config: { settings: { apiKey } } }
    const needsRestart = await writeProvider(withKey, place).catch(keyNotTaken)
    const complaint = needsRestart ? null : await tryProvider(providerId, place.directory)
    return complaint && hideKey(complaint, apiKey)
  }
  const outcome = await connectWithKey({ providerId, integrationID, key: apiKey }).catch(keyNotTaken)
  // A refused key is an error and keeps the form open. A doubtful one counts as saved, and its
  // reason becomes the warning.
  if (outcome.kind === 'refused') throw new KeyNotTakenError(outcome.reason)
  return outcome.kind === 'doubtful' ? outcome.reason : null
}

/** The integration that takes the provider's key. Null: OpenCode has none for it, and reads the key in the configuration. */
async function findKeyKeeper(providerId: string, directory: string | null): Promise<string | null> {
  const client = opencodeClient.clientFor(directory)
  const [{ data: providers }, integrations] = await Promise.all([
    runOpenCodeOperation('provider.list', () => client.provider.list()),
    listIntegrations(directory),
  ])
  const provider = providers.find(({ id }) => id === providerId)
  // A key that stands there already would go on counting.
  if (provider?.settings?.apiKey) return null
  // A provider that isn't listed, or names no integration, is looked up by its own id. An
  // integration without a method for keys is as good as none.
  const integration = integrations.find(({ id }) => id === (provider?.integrationID ?? providerId))
  return integration && findKeyMethod(integration) ? integration.id : null
}

function saveIcon(providerID: string, icon: string | null): void {
  const { customProviderIcons, setCustomProviderIcons } = useUIStore.getState()
  const { [providerID]: present = null, ...others } = customProviderIcons
  // Writes only on a change. Without an icon the provider's entry is dropped instead of being
  // stored as null.
  if (present !== icon) setCustomProviderIcons(icon ? { ...others, [providerID]: icon } : others)
}
