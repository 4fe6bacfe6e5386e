import type { AgentInfo, ConfigEntry, Project, SessionInfo, ShellInfo, VcsInfo } from '@opencode/client'
import { definedOnly } from '../../../lib/defined-only'
import { isRecord } from '../../../lib/is-record'
import type { AgentRecord, ProjectRecord, RunningShell, SessionRecord, VcsRecord } from '../records'

/** A session with what the server adds to OpenCode's record. */
export type SentSession = SessionInfo & Pick<SessionRecord, 'metadata' | 'project'>

export function convertSession(session: SentSession): SessionRecord {
  // When the last run began is told by its event, too, and nobody asks for it.
  const { busy: _busy, ...time } = session.time
  return definedOnly({
    id: session.id,
    parentID: session.parentID,
    title: session.title ?? '',
    directory: session.location.directory,
    projectID: session.projectID,
    project: session.project,
    subpath: session.subpath,
    agent: session.agent,
    model: session.model,
    cost: session.cost,
    tokens: session.tokens,
    revert: session.revert,
    outcome: session.outcome,
    metadata: session.metadata,
    time,
  })
}

export function convertProject({ canonical, ...project }: Project): ProjectRecord {
  return { ...project, worktree: canonical }
}

export function convertVcs({ branch }: VcsInfo): VcsRecord {
  return definedOnly({ branch: branch.current })
}

/** Null for a shell that has ended, and for one of which OpenCode does not say whose it is. */
export function convertRunningShell(shell: ShellInfo): RunningShell | null {
  const sessionID: unknown = shell.metadata.sessionID
  if (typeof sessionID !== 'string' || shell.status !== 'running') return null
  return { ...shell, sessionID, startedAt: shell.time.started }
}

export function convertAgent(agent: AgentInfo): AgentRecord {
  const { id, name: _title, ...facts } = agent
  return { ...facts, name: id }
}

// ---- configuration

/** OpenCode's configuration of a folder. Its values may hold keys and secrets: neither store nor log it. */
export type ConfigRecord = ConfigDocument['info']
type ConfigDocument = Extract<ConfigEntry, { type: 'document' }>

/** OpenCode answers with every file it read, the most general first: later ones override the earlier, key by key. */
export function mergeConfig(entries: ConfigEntry[]): ConfigRecord {
  return documentsOf(entries).reduce<ConfigRecord>((merged, { info }) => mergeValues(merged, info) as ConfigRecord, {})
}

function documentsOf(entries: ConfigEntry[]): ConfigDocument[] {
  return entries.filter((entry) => entry.type === 'document')
}

function mergeValues(earlier: unknown, later: unknown): unknown {
  if (!isRecord(earlier) || !isRecord(later)) return later
  const merged = new Map(Object.entries(earlier))
  for (const [key, value] of Object.entries(later)) merged.set(key, mergeValues(merged.get(key), value))
  return Object.fromEntries(merged)
}

/** A rule that allows or forbids a provider. */
export type IntegrationPolicy = NonNullable<NonNullable<ConfigRecord['experimental']>['policies']>[number]

/**
 * The rules of all files are in force together; of two for one provider the later counts. They stand in one of two lists, the first
 * of which older versions of OpenCode don't know, beside rules for other things.
 */
export function integrationPolicies(entries: ConfigEntry[]): IntegrationPolicy[] {
  const policies = documentsOf(entries).flatMap(({ info }) => [...(info.policies ?? []), ...(info.experimental?.policies ?? [])])
  return policies.filter(({ action }) => action === 'provider.use')
}

export function deniesAnyProvider(policies: IntegrationPolicy[]): boolean {
  return policies.some(({ resource, effect }, index) => {
    if (effect !== 'deny') return false
    const later = policies.slice(index + 1)
    return !later.some((policy) => policy.effect === 'allow' && [resource, '*'].includes(policy.resource))
  })
}
