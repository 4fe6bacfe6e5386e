import type { AgentPatch } from '../../../config/catalogues/agent-definitions'
import type { AgentConfig } from '../../../contract/config'
import type { Rules } from './permission-rules'

/** What the page of an agent shows and changes. */
export type AgentValues = {
  description: string
  mode: NonNullable<AgentConfig['mode']>
  hidden: boolean
  /** "provider/model#variant"; empty: that of the session. */
  model: string
  sampling: { temperature: number | null; topP: number | null }
  steps: number | null
  system: string
  permissions: Rules
}

type Stored = Omit<AgentPatch, 'disabled'>

const readNumber = (value: unknown) => (typeof value === 'number' ? value : null)

export function readAgentValues({ description, mode, hidden, model, steps, system, permissions, request }: Stored): AgentValues {
  return {
    description: description ?? '',
    // OpenCode takes an agent that says nothing for both.
    mode: mode ?? 'all',
    hidden: hidden ?? false,
    model: model ?? '',
    sampling: { temperature: readNumber(request?.body?.temperature), topP: readNumber(request?.body?.top_p) },
    steps: steps ?? null,
    system: system ?? '',
    permissions: permissions ?? [],
  }
}

/** `request`: the one there is, of which a page shows only a part. */
export function writeAgentValues({ sampling, permissions, ...values }: Partial<AgentValues>, request?: AgentPatch['request']): AgentPatch {
  return {
    ...values,
    ...(permissions && { permissions: permissions.map(({ action, resource, effect }) => ({ action, resource, effect })) }),
    ...(sampling && { request: { ...request, body: writeBody(sampling, request?.body) } }),
  }
}

function writeBody(
  { temperature, topP }: AgentValues['sampling'],
  { temperature: _temperature, top_p: _topP, ...others }: Record<string, unknown> = {},
) {
  return { ...others, ...(temperature !== null && { temperature }), ...(topP !== null && { top_p: topP }) }
}

/** By which its unsaved changes are known. */
export const agentEditsOf = (directory: string | null, name: string) => ['agent', directory, name]
