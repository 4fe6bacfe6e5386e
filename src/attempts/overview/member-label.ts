import { useConfigStore } from '../../config/config-store'
import { findProviderModel } from '../../config/models/provider-records'
import type { MultirunMetadata } from '../../contract/sessions'
import { runGroupLetter } from '../../sessions/attempts/membership'

type Labelled = { membership: Pick<MultirunMetadata, 'providerID' | 'modelID' | 'index' | 'runGroup'> }

/** "GPT-5 #2", and with several prompts also which of them it got. */
export function labelOfMember({ membership: { providerID, modelID, index = 1, runGroup } }: Labelled, hasVariants = false): string {
  const model = findProviderModel(useConfigStore.getState().providers, providerID, modelID)?.name ?? modelID
  return [model + (index > 1 ? ` #${index}` : ''), ...(hasVariants && runGroup ? [runGroupLetter(runGroup)] : [])].join(' · ')
}

/** Stays right when the models' names arrive late. */
export function useMemberLabel(member: Labelled): string {
  return useConfigStore(() => labelOfMember(member))
}
