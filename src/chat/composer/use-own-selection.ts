import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useConfigStore } from '../../config/config-store'
import { type ComposerSelection, useSessionSelection } from '../../kit/pickers/use-session-selection'
import type { ComposerTarget } from './composer-types'

/**
 * The model and agent of a pinned chat or a side conversation, which begin with those of the window. Null for the composer
 * that works on the window's own.
 */
export function useOwnSelection({ identity, directory, side }: ComposerTarget, isPinned: boolean): ComposerSelection | null {
  const own = useSessionSelection({ enabled: isPinned || (side?.isActive ?? false), sessionId: identity.sessionId, directory })
  const current = useConfigStore(
    useShallow(
      (state) =>
        own && {
          providerId: state.currentProviderId,
          modelId: state.currentModelId,
          agent: state.currentAgentName,
          variant: state.currentVariant,
        },
    ),
  )
  return useMemo(() => {
    if (!own || !current) return null
    const { providerId, modelId, variant } = current
    const agent = own.agent ?? current.agent
    return own.model || !modelId ? { ...own, agent } : { agent, model: { providerId, modelId }, variant }
  }, [own, current])
}
