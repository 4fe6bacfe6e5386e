import { useEffect } from 'react'
import { readDefaultModel } from '../../config/choices/apply-defaults'
import { useSelectionStore } from '../../config/choices/selection-store'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { getDirectoryConfig, useConfigStore } from '../../config/config-store'
import { directoryKeyOf } from '../../config/directory-key'
import { loadProviders } from '../../config/models/load-providers'
import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { useUIStore } from '../../shell/ui-store'

/** Whether the agent of a space has told that no model answers there: it has neither a key nor an account. */
export function hasNoModel(directory: string, state = useConfigStore.getState()): boolean {
  const key = directoryKeyOf(directory)
  if (key === null) return false
  const { providers, providersLoaded } = getDirectoryConfig(key, state)
  return providersLoaded && providers.length === 0
}

/** Providers whose key this space had once, as typed ones go with a stop. `reason`: where there is more to it. */
export function listLackingProviders({ grants, needsAccess, accessFailures }: SpaceEntry): { provider: string; reason: string | null }[] {
  const needed = grants.filter((grant) => needsAccess.includes(grant.id)).map(({ provider }) => ({ provider, reason: null }))
  const failed = accessFailures.filter(({ provider }) => needed.every((other) => other.provider !== provider))
  return [...needed, ...failed.map(({ provider, message }) => ({ provider, reason: message }))]
}

/** The provider that a message there is meant for, if its key is lacking. The agent would take it to another one. */
export function findLackingProvider(space: SpaceEntry, sessionId: string | null): string | null {
  const key = directoryKeyOf(space.directory)
  const lacking = listLackingProviders(space).map(({ provider }) => provider)
  if (key === null || lacking.length === 0) return null
  const wanted = sessionId === null ? findDraftProvider(key) : findSessionProvider(sessionId)
  const isThere = getDirectoryConfig(key).providers.some(({ id }) => id === wanted)
  return wanted && !isThere && lacking.includes(wanted) ? wanted : null
}

/** The one that was chosen for it last, also when it can't be had. */
function findSessionProvider(sessionId: string): string | undefined {
  const chosen = useSelectionStore.getState().getSessionModelSelection(sessionId)
  return chosen?.providerId ?? listKnownSessions().find(({ id }) => id === sessionId)?.model?.providerID
}

function findDraftProvider(directoryKey: string): string | undefined {
  const { selectionSource, currentProviderId } = getDirectoryConfig(directoryKey)
  if (selectionSource === 'manual') return currentProviderId
  const { defaultModel } = readDefaultModel(directoryKey)
  return parseModelReference(defaultModel ?? '')?.providerID ?? useUIStore.getState().lastSelectedModel?.providerID
}

/** As the project's own OpenCode calls it. */
export function nameProvider({ projectFolder: { path } }: SpaceEntry, provider: string): string {
  const key = directoryKeyOf(path)
  const known = key === null ? [] : getDirectoryConfig(key).providers
  return known.find(({ id }) => id === provider)?.name || provider
}

/** Reads the names for `describeLacking`, in a window that has not worked in the project itself. */
export function useProviderNames(space: SpaceEntry | undefined): void {
  const project = space && listLackingProviders(space).length > 0 ? space.projectFolder.path : null
  const isKnown = useConfigStore((state) => selectProvidersForDirectory(state, project).length > 0)
  useEffect(() => {
    if (project !== null && !isKnown) void loadProviders({ directory: project, source: 'spaceKeys' })
  }, [project, isKnown])
}

export function describeLacking(space: SpaceEntry, provider: string, reason: string | null): string {
  const name = nameProvider(space, provider)
  return reason === null
    ? translateNow('spaces.state.needsKey', { provider: name })
    : translateNow('spaces.state.accessMissing', { provider: name, reason })
}
