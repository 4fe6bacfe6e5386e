import type { SessionInfo, SessionMessageAssistant, SessionMessageInfo, TokenUsageInfo } from '@opencode/client'
import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import type { TokenCounts } from '../../src/contract/usage'
import { ProjectRoots } from '../opencode/sessions/project-roots'
import { SessionDigests } from '../opencode/sessions/session-digests'
import type { Services } from '../services'

const callSchema = z.object({ name: z.string(), outcome: z.enum(['succeeded', 'failed']).optional(), duration: z.number().optional() })

const stepSchema = z.object({
  at: z.number(),
  /** Missing: what the session's record counts beyond its messages. */
  model: z.object({ providerID: z.string(), id: z.string(), variant: z.string().optional() }).optional(),
  /** In the order of `TokenCounts`. Missing: OpenCode does not tell. */
  tokens: z.tuple([z.number(), z.number(), z.number(), z.number(), z.number()]).optional(),
  cost: z.number().optional(),
  calls: z.array(callSchema).optional(),
})
export type UsageStep = z.output<typeof stepSchema>

const storedSchema = z.object({ prompts: z.array(z.number()), steps: z.array(stepSchema) })

export type SessionUsage = z.output<typeof storedSchema> & { directory: string; projectID: string; isSubagent: boolean }

/** What every session has used, step by step. */
export class SessionUsages extends SessionDigests<z.output<typeof storedSchema>, SessionUsage> {
  readonly #roots: ProjectRoots

  constructor(services: Pick<Services, 'openCode' | 'environment' | 'log'>) {
    super(services, {
      folder: 'usage',
      stored: storedSchema,
      digest: listUsage,
      open: ({ location, projectID, parentID }, stored) => ({
        ...stored,
        directory: location.directory,
        projectID,
        isSubagent: parentID !== undefined,
      }),
    })
    this.#roots = new ProjectRoots(services.openCode)
  }

  /** What was used in worktrees that are gone counts for their repository. Nobody else knows any more whose they were. */
  async list(): Promise<SessionUsage[]> {
    const sessions = [...this.sessions.values()]
    const projects = new Map(sessions.map(({ directory, projectID }) => [directory, projectID]))
    const gone = await Promise.all(
      [...projects].map(async ([directory, projectID]) => {
        // The folders of an isolated space never lie on this disk.
        return spaceIdOfDirectory(directory) || (await isThere(directory)) ? [] : [{ directory, projectID }]
      }),
    )
    const wanted = gone.flat()
    await this.#roots.learn([...new Set(wanted.map(({ projectID }) => projectID))])
    const homes = new Map<string, string>()
    for (const { directory, projectID } of wanted) {
      const root = this.#roots.get(projectID)
      // OpenCode may work on another machine, and gives folders without a repository the root of the disk.
      if (root && dirname(root) !== root && (await isThere(root))) homes.set(directory, root)
    }
    return sessions.map((session) => ({ ...session, directory: homes.get(session.directory) ?? session.directory }))
  }
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

function listUsage(info: SessionInfo, messages: SessionMessageInfo[]): z.output<typeof storedSchema> {
  // A fork begins with copies, which have been paid for in the session that they come from.
  const own = info.fork ? messages.filter(({ time }) => time.created >= info.time.created) : messages
  const steps = own.flatMap((message) => (message.type === 'assistant' ? describeStep(message) : []))
  const rest = describeRest(info, steps)
  return {
    // What a subagent is told, no person has written.
    prompts: info.parentID ? [] : own.flatMap(({ type, time }) => (type === 'user' ? time.created : [])),
    steps: rest ? [...steps, rest] : steps,
  }
}

function describeStep({ time, model, tokens, cost, content }: SessionMessageAssistant): UsageStep | [] {
  // Refused before the model said a word, or still at work: there is nothing to count, and nothing unknown.
  if (!tokens && (content.length === 0 || !time.completed)) return []
  const calls = content.flatMap((part) => {
    if (part.type !== 'tool') return []
    const { status } = part.state
    const outcome = status === 'completed' ? ('succeeded' as const) : status === 'error' ? ('failed' as const) : undefined
    const { ran, completed } = part.time
    return { name: part.name, outcome, ...(ran !== undefined && completed !== undefined && { duration: completed - ran }) }
  })
  const { providerID, id, variant } = model
  return {
    at: time.created,
    model: { providerID, id, ...(variant && { variant }) },
    ...(tokens && { tokens: toTuple(tokens) }),
    ...(cost !== undefined && { cost }),
    ...(calls.length > 0 && { calls }),
  }
}

/** Titles, summaries and undone messages have cost something, too, which only the session's own sums tell. */
function describeRest({ tokens, cost, time }: SessionInfo, steps: readonly UsageStep[]): UsageStep | null {
  const rest = toTuple(tokens).map((count, index) => {
    return Math.max(0, count - steps.reduce((sum, step) => sum + (step.tokens?.[index] ?? 0), 0))
  }) as NonNullable<UsageStep['tokens']>
  const restCost = cost - steps.reduce((sum, step) => sum + (step.cost ?? 0), 0)
  const hasCost = restCost > 1e-9
  if (!hasCost && rest.every((count) => count === 0)) return null
  return { at: steps.at(-1)?.at ?? time.created, tokens: rest, ...(hasCost && { cost: restCost }) }
}

function toTuple({ input, output, reasoning, cache }: TokenUsageInfo): NonNullable<UsageStep['tokens']> {
  return [input, output, reasoning, cache.read, cache.write]
}

export function toTokenCounts([input, output, reasoning, cacheRead, cacheWrite]: NonNullable<UsageStep['tokens']>): TokenCounts {
  return { input, output, reasoning, cacheRead, cacheWrite }
}
