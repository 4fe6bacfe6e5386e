import type { AgentConfig, AgentOriginAnswer, ConfigScope, CopiedItem } from '../../contract/config'
import { definedOnly } from '../../lib/defined-only'
import { parseModelReference, toOpenCodeModel } from '../../runtime/opencode/model-reference'
import type { AgentRecord } from '../../runtime/opencode/records'
import { groupFromPath } from './definition-path'
import type { ForProject } from './for-project'

// Where an agent is defined, and what the settings pages change in it.

/** What a settings page changes; what it leaves out stays as it is, and null takes a value away. */
export type AgentPatch = Omit<AgentConfig, 'steps' | 'color' | 'request' | 'permissions'> & {
  steps?: number | null
  color?: string | null
  request?: AgentConfig['request'] | null
  permissions?: AgentConfig['permissions'] | null
  disabled?: boolean
}
/** `copyOf`: the agent that it begins as a copy of, with what no page shows. */
export type AgentDraft = AgentPatch & ForProject & { name: string; scope?: ConfigScope; copyOf?: CopiedItem }

export function withOrigin(agent: AgentRecord, { scope, sources: { md, json }, isBuiltIn }: AgentOriginAnswer): AgentRecord {
  const defining = [md, json].find((source) => source.exists)
  // OpenCode's helpers are hidden.
  const isNative = isBuiltIn === true || (!defining && isHiddenAgent(agent))
  const stated = scope ?? defining?.scope ?? md.scope ?? json.scope
  return {
    ...agent,
    scope: stated === 'project' || stated === 'user' ? stated : undefined,
    group: agentGroupFromPath(md.path),
    path: defining?.path ?? null,
    native: isNative,
    isFromElsewhere: !defining && !isNative,
  }
}

function agentGroupFromPath(path: string | null | undefined): string | undefined {
  return groupFromPath(path, 'agents')
}

/** A built-in agent comes with OpenCode. */
export function isBuiltInAgent({ native }: AgentRecord): boolean {
  return native === true
}

export function isHiddenAgent({ hidden }: AgentRecord): boolean {
  return hidden === true
}

/** The user's own agents can be edited also when they are hidden; OpenCode's helpers are nobody's business. */
export function isAgentListedInSettings(agent: AgentRecord): boolean {
  return !isHiddenAgent(agent) || agent.native === false
}

/** The agent as it will be once OpenCode knows the change. */
export function mergeAgentDraft(name: string, draft: AgentPatch & Pick<AgentDraft, 'scope'>, known?: AgentRecord): AgentRecord {
  const { description, system, mode, model, steps, color, hidden, request, permissions, scope } = draft
  const noRequest = { settings: {}, headers: {}, body: {} }
  const reference = model ? parseModelReference(model) : null
  return definedOnly<AgentRecord>({
    ...known,
    name,
    description: description === undefined ? known?.description : description || undefined,
    system: system === undefined ? known?.system : system || undefined,
    mode: mode ?? known?.mode ?? 'subagent',
    model: model === undefined ? known?.model : reference ? toOpenCodeModel(reference) : undefined,
    steps: steps === undefined ? known?.steps : (steps ?? undefined),
    color: color === undefined ? known?.color : color || undefined,
    hidden: hidden ?? known?.hidden ?? false,
    request: request === undefined ? (known?.request ?? noRequest) : { ...noRequest, ...request },
    permissions: permissions === undefined ? (known?.permissions ?? []) : (permissions ?? []),
    scope: scope ?? known?.scope,
  })
}
