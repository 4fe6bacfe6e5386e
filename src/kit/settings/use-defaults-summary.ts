import { modelLabel } from '../pickers/picker-parts'
import { formatVariantLabel } from '../../config/agent-labels'
import { readSessionBeginning } from '../../config/choices/apply-defaults'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { capitalize } from '../../lib/capitalize'

/** What new sessions begin with, also where nothing was chosen; null until it is known. `directory`: of a project. */
export function useDefaultsSummary(directory?: string): string | null {
  const { t } = useI18n()
  return useConfigStore((state) => {
    const { agentName, providerId, modelId, variant } = readSessionBeginning(directory)
    if (!agentName || !providerId || !modelId) return null
    const model = modelLabel(selectProvidersForDirectory(state, directory), { providerId, modelId }, t)
    return t('settings.morvalen.defaults.summary', {
      model: variant ? `${model} (${formatVariantLabel(variant)})` : model,
      agent: capitalize(agentName),
    })
  })
}
