/*
 * Changes accounts and whole providers on the server, then reads again what the change may have
 * touched. Account calls go through the OpenCode client for the folder that the accounts are shown
 * for; switching a provider off and asking for its sources go through the config requests. Nothing
 * is changed in the stores beforehand, so a failed call rejects and leaves the screen as it was.
 * Disconnecting builds on the rest: `worksWithoutAccounts` tells whether removing the credentials
 * is enough, `disconnectProvider` acts on the decision.
 */
import type { ProviderSourceAnswer } from '../../../contract/config'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { useConfigStore } from '../../config-store'
import { requestConfig } from '../../config-requests'
import { markCatalogueOutdated } from '../../loading/catalogue-freshness'
import { loadProviders } from '../load-providers'
import type { ProviderRecord } from '../provider-records'
import { credentialsOf, type IntegrationRecord } from './integrations'
import { getAccountsDirectory, loadIntegrations, useIntegrationsStore } from './integrations-store'
import { hasMachineCredentials } from './provider-status'

/** After a change of accounts: what there is to choose from has changed, too. */
export async function refreshProviders(): Promise<void> {
  // The lists of other folders are read when one goes there.
  markCatalogueOutdated('providers')
  // The accounts may be shown for another folder than the active one. The set keeps a folder that
  // is both from being loaded twice.
  const folders = new Set([useIntegrationsStore.getState().directory, useConfigStore.getState().activeDirectoryKey])
  const loads = [...folders].map((directory) => loadProviders({ directory, source: 'providerAccounts', fresh: true }))
  await Promise.all([loadIntegrations(), ...loads])
}

export async function renameAccount(credentialID: string, label: string): Promise<void> {
  await runOpenCodeOperation('credential.update', () =>
    opencodeClient.clientFor(getAccountsDirectory()).credential.update({ credentialID, label }),
  )
  // A label changes nothing about the models to choose from, so the accounts alone are read again.
  await loadIntegrations()
}

export async function removeAccount(credentialID: string): Promise<void> {
  await runOpenCodeOperation('credential.remove', () =>
    opencodeClient.clientFor(getAccountsDirectory()).credential.remove({ credentialID }),
  )
  await refreshProviders()
}

export async function activateAccount(credentialID: string): Promise<void> {
  await runOpenCodeOperation('credential.activate', () =>
    opencodeClient.clientFor(getAccountsDirectory()).credential.activate({ credentialID }),
  )
  await refreshProviders()
}

// ---- whole providers

export async function setProviderDisabled(providerId: string, disabled: boolean): Promise<void> {
  // The id is encoded so that it stays one part of the path: `a/b` becomes `a%2Fb`.
  await requestConfig(`/api/provider/${encodeURIComponent(providerId)}/disabled`, {
    method: 'PUT',
    body: { disabled },
  })
  await refreshProviders()
}

export async function readProviderSources(providerId: string, directory: string | null): Promise<ProviderSourceAnswer['sources']> {
  const answer = await requestConfig(`/api/provider/${encodeURIComponent(providerId)}/source`, {
    query: { directory: directory ?? undefined },
  })
  return (answer as ProviderSourceAnswer).sources
}

/** Whether the provider goes on working without the accounts that OpenCode keeps: then it has to be switched off as well. */
export async function worksWithoutAccounts(
  providerId: string,
  provider: ProviderRecord | undefined,
  integration: IntegrationRecord | undefined,
): Promise<boolean> {
  // Removing credentials leaves an environment variable in place, so one such connection decides
  // it.
  if (integration?.connections.some(({ type }) => type === 'env')) return true
  if (provider && (provider.activation === 'enabled' || hasMachineCredentials(provider) || provider.settings?.apiKey)) return true
  // Asked last, as it costs a request: an entry in the user's or the project's configuration
  // outlives the accounts, too.
  const { user, project } = await readProviderSources(providerId, getAccountsDirectory())
  return user.exists || project.exists
}

/** Accounts that were removed before one can't be stay removed. */
export async function disconnectProvider(
  providerId: string,
  integration: IntegrationRecord | undefined,
  { switchesOff }: { switchesOff: boolean },
): Promise<void> {
  const runtime = captureRuntime()
  // One client for the whole loop: every removal concerns the same folder, even if another one is
  // chosen meanwhile.
  const client = opencodeClient.clientFor(getAccountsDirectory())
  // One after another; the first failure ends the loop, and then neither the switching off nor the
  // refresh happens.
  for (const { id: credentialID } of credentialsOf(integration)) {
    await runOpenCodeOperation('credential.remove', () => client.credential.remove({ credentialID }))
  }
  // The removals take time. If the runtime was switched meanwhile, this throws before the provider
  // is switched off on another server.
  runtime.assertCurrent()
  // `setProviderDisabled` refreshes by itself, hence the either-or.
  if (switchesOff) await setProviderDisabled(providerId, true)
  else await refreshProviders()
}
