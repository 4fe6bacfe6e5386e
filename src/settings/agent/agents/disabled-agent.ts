import { formatAgentLabel } from '../../../config/agent-labels'
import type { DisabledAgent } from '../../../config/catalogues/agents-store'
import type { Translate } from '../../../i18n/translate'

const builtInTexts = {
  build: 'settings.agents.builtIn.build',
  plan: 'settings.agents.builtIn.plan',
  general: 'settings.agents.builtIn.general',
  explore: 'settings.agents.builtIn.explore',
} as const

/** OpenCode tells nothing of an agent that is switched off: for its own ones there are other words. */
export function describeDisabledAgent(
  { name, description, isBuiltIn }: DisabledAgent,
  t: Translate,
): { label: string; description?: string } {
  if (!isBuiltIn) return { label: name, description }
  const text = builtInTexts[name as keyof typeof builtInTexts]
  return { label: formatAgentLabel([], name), description: description ?? (text && t(text)) }
}
