import { useEffect, useState } from 'react'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch } from '../../runtime/request'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { getModelMetadata } from '../config-reads'
import { useConfigStore } from '../config-store'

/** The ids of the providers that can write short texts; nothing until the server has answered for the first time. */
export function useCallableModelProviders(enabled = true): string[] | undefined {
  const [providerIds, setProviderIds] = useState<string[]>()
  const directory = useDirectoryStore((state) => state.currentDirectory)
  // Accounts show in the list of providers: when it changes, the answer may, too.
  const providers = useConfigStore((state) => state.providers)
  useEffect(() => {
    if (!enabled) return
    const request = new AbortController()
    readCallableProviders(directory, request.signal).then(
      (found) => {
        if (found && !request.signal.aborted) setProviderIds(found)
      },
      () => {},
    )
    return () => request.abort()
  }, [enabled, directory, providers])
  return providerIds
}

export async function readCallableProviders(directory: string, signal?: AbortSignal): Promise<string[] | undefined> {
  const query = { directory: directory || undefined }
  const response = await runtimeFetch('/api/small-model', { query, headers: { Accept: 'application/json' }, signal })
  if (!response.ok) return undefined
  const answer: unknown = await response.json().catch(() => null)
  const ids = isRecord(answer) ? answer.authenticatedProviders : undefined
  return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string') : undefined
}

/** Of most models nobody says that they can't. */
export const canAnswerInForm = (providerId: string, modelId: string) => getModelMetadata(providerId, modelId)?.structured_output !== false
