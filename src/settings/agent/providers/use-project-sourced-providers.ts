import { useEffect, useState } from 'react'
import { readProviderSources } from '../../../config/models/accounts/change-accounts'
import type { ProviderRecord } from '../../../config/models/provider-records'

const none: ReadonlySet<string> = new Set()

/** The ids of those that the configuration of the project in this folder defines. */
export function useProjectSourcedProviders(providers: readonly ProviderRecord[], directory: string | null): ReadonlySet<string> {
  const [found, setFound] = useState(none)
  useEffect(() => {
    let isCurrent = true
    const isOfProject = ({ id }: ProviderRecord) => {
      return readProviderSources(id, directory).then(
        ({ project }) => (project.exists ? [id] : []),
        () => [],
      )
    }
    void Promise.all(providers.map(isOfProject)).then((ids) => isCurrent && setFound(new Set(ids.flat())))
    return () => {
      isCurrent = false
    }
  }, [providers, directory])
  return found
}
