import type { ConfigScope } from '../../../contract/config'
import { translateNow } from '../../../i18n/translate-now'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { useUIStore } from '../../../shell/ui-store'
import { toast } from '../../../ui/toast'
import { refreshProviders } from '../accounts/change-accounts'
import { connectWithKey, tryProvider } from '../accounts/connect-with-key'
import { writeConfiguration } from '../../config-writes'
import { changeDraft, discardDraft, useCustomProviderDraft } from './draft-store'
import type { CustomProviderSaveRequest } from './provider-form'

const failure = () => translateNow('settings.providers.page.toast.customProviderSaveFailed')

/** Writes the provider, then gives its key to OpenCode. Answers whether both are done; what isn't stands in the draft. */
export async function saveCustomProvider(request: CustomProviderSaveRequest): Promise<boolean> {
  const runtime = captureRuntime()
  const { draft } = useCustomProviderDraft.getState()
  if (!draft || draft.isSaving) return false
  const { providerID, name, icon, apiKey } = request
  const scope = draft.edited?.scope ?? 'user'
  changeDraft({ isSaving: true, keyProblem: null })
  try {
    const needsRestart = await writeProvider(request, scope, draft.directory)
    saveIcon(providerID, icon)
    // Whatever becomes of the key, the next try changes this provider.
    changeDraft({ edited: { id: providerID, scope, hasAccount: draft.edited?.hasAccount ?? false }, initialForm: draft.form })
    if (needsRestart) toast.warning(translateNow('settings.morvalen.opencodeCli.restart.external'))
    const complaint = apiKey ? await giveKey(providerID, apiKey) : needsRestart ? null : await tryProvider(providerID, draft.directory)
    runtime.assertCurrent()
    await refreshProviders()
    if (complaint) toast.warning(translateNow('settings.providers.page.toast.firstRequestFailed', { provider: name }), { description: complaint })
    else toast.success(translateNow('settings.providers.page.toast.customProviderSaved', { provider: name }))
    discardDraft()
    return true
  } catch (error) {
    if (!runtime.isCurrent()) return false
    changeDraft({ isSaving: false })
    if (error instanceof KeyNotTakenError) {
      changeDraft({ keyProblem: error.message })
      await refreshProviders()
      return false
    }
    console.error('Failed to save custom provider:', error)
    toast.error((error instanceof Error && error.message) || failure())
    return false
  }
}

/** Answers whether OpenCode learns of it only after a restart. */
async function writeProvider({ providerID, config }: CustomProviderSaveRequest, scope: ConfigScope, directory: string | null): Promise<boolean> {
  const { requiresManualRestart = false } = await writeConfiguration('/api/provider', {
    method: 'PUT',
    directory,
    body: { providerID, scope, config },
    notice: translateNow('settings.providers.page.custom.restarting'),
    reload: refreshProviders,
    failure: failure(),
  })
  return requiresManualRestart
}

class KeyNotTakenError extends Error {}

async function giveKey(providerId: string, key: string): Promise<string | null> {
  const outcome = await connectWithKey({ providerId, integrationID: providerId, key }).catch((error: Error) => {
    throw new KeyNotTakenError(error.message)
  })
  if (outcome.kind === 'refused') throw new KeyNotTakenError(outcome.reason)
  return outcome.kind === 'doubtful' ? outcome.reason : null
}

function saveIcon(providerID: string, icon: string | null): void {
  const { customProviderIcons, setCustomProviderIcons } = useUIStore.getState()
  const { [providerID]: present = null, ...others } = customProviderIcons
  if (present !== icon) setCustomProviderIcons(icon ? { ...others, [providerID]: icon } : others)
}
