/*
 * Gathers what a project knows beside its conversations (pinned notes and plans, and the agent's
 * memory) and turns it into texts for an agent or a summary for display. The folder is first
 * resolved to a project; memory and context are then read by that project's id. Without a project,
 * only global memory is left to tell. Both books share one store of removals, so what an agent
 * deletes from either goes through the same undo.
 */
import type { MemoryEntry } from '../../src/contract/agent-memory'
import type { KnowledgeSummary } from '../../src/contract/session-knowledge'
import { readSetting } from '../../src/contract/settings'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { summarizeMarkdown } from '../../src/lib/markdown-summary'
import { findProjectOfFolder, type ProjectPlace } from '../projects/project-of-folder'
import type { Services } from '../services'
import { ContextBook, isPinnedBy } from './context/context-book'
import { shortName } from './context/context-shelf'
import { MemoryBook } from './memory/memory-book'
import { Removals } from './removals'

type Needs = Pick<Services, 'environment' | 'settings' | 'workspace' | 'notices' | 'spaces' | 'worktrees'>

/** What is pinned to a session itself. */
export type KnowledgePins = { notes: readonly string[]; plans: readonly string[] }

/** `rest`: a sentence that tells the agent where to find what has been cut off. Null: nowhere, so nothing is cut off. */
export type ToldText = { text: string; rest: string | null }

/** What the other rooms know of the knowledge desk. */
export type Knowledge = {
  /** What the agent of a session in this folder is to be told, by the key of its instruction entry. */
  textsFor(directory: string, pins: KnowledgePins): Promise<Record<string, ToldText>>
  /**
   * Counts and titles only, where textsFor gives the full bodies; unpinned notes and plans are
   * listed here too.
   */
  summarize(directory: string, pins: KnowledgePins): Promise<KnowledgeSummary>
}

/** What projects and agents know beside the conversations. */
export class KnowledgeDesk implements Knowledge {
  readonly contexts: ContextBook
  readonly memory: MemoryBook
  readonly removals: Removals

  constructor(private readonly services: Needs) {
    // Has to come first, as both books are handed this same instance.
    this.removals = new Removals(services)
    this.contexts = new ContextBook(services, this.removals)
    this.memory = new MemoryBook(services, this.removals)
  }

  projectOf(directory: string): Promise<ProjectPlace | null> {
    return findProjectOfFolder(this.services, directory)
  }

  async textsFor(directory: string, pins: KnowledgePins): Promise<Record<string, ToldText>> {
    const told = await this.#textsFor(directory, pins)
    // Outside a space the texts go out as they are, with their hints on where the rest can be
    // found.
    if (spaceIdOfDirectory(directory) === null) return told
    // Neither the tools nor the files of this server can be had in an isolated space.
    return Object.fromEntries(Object.entries(told).map(([key, { text }]) => [key, { text, rest: null }]))
  }

  /**
   * Each text gets a key of its own: one for the whole memory, and one for each note or plan, made
   * from its short id.
   */
  async #textsFor(directory: string, pins: KnowledgePins): Promise<Record<string, ToldText>> {
    const project = await this.projectOf(directory)
    const memory = describeMemory(await this.#remembered(project))
    const told: Record<string, ToldText> = memory ? { 'morvalen.memory': memory } : {}
    // Pins are looked up by project id, so a folder without a project gets at most the global
    // memory.
    if (!project) return told
    const { notes, plans } = await this.contexts.readPinned(project.id, pins)
    for (const { id, body } of notes) {
      told[`morvalen.note-${shortName(id)}`] = {
        text: `A note that the user keeps about this project:\n\n${body}`,
        rest: restInTool('note', id),
      }
    }
    for (const {
      plan: { id, title },
      raw,
      path,
    } of plans) {
      const text = `The plan “${title}”${path ? `, which lies in ${path}` : ''}:\n\n${raw}`
      // A plan that lies in a file is read on from there; one without a path can only be had
      // through the tool.
      told[`morvalen.plan-${shortName(id)}`] = { text, rest: path ? `Read the rest in ${path}.` : restInTool('plan', id) }
    }
    return told
  }

  async summarize(directory: string, pins: KnowledgePins): Promise<KnowledgeSummary> {
    const project = await this.projectOf(directory)
    // Renamed because `project` already names the place itself.
    const { global, project: own } = await this.#remembered(project)
    const { notes, plans } = project ? await this.contexts.read(project.id) : { notes: [], plans: [] }
    const [isNotePinned, isPlanPinned] = [isPinnedBy(pins.notes), isPinnedBy(pins.plans)]
    // Splitting gives at least one element even for an empty body, so the first line is there to
    // be summarized.
    return {
      notes: notes.map((note) => ({ id: note.id, title: summarizeMarkdown(note.body.split('\n')[0]!), pinned: isNotePinned(note) })),
      plans: plans.map((plan) => ({ id: plan.id, title: plan.title, pinned: isPlanPinned(plan) })),
      memory: { global: global.length, project: own.length },
    }
  }

  /** Without what reads like somebody's orders, until the user has looked at it. */
  async #remembered(project: ProjectPlace | null): Promise<Remembered> {
    // With the setting off both lists are empty: describeMemory then answers null, so the agent is
    // told nothing, and the summary counts 0 and 0.
    if (!readSetting(this.services.settings.read(), 'agentMemoryToolEnabled')) return { global: [], project: [] }
    // Without a project id only the global entries are read, and the project's list is empty.
    const all = await this.memory.listAll(project?.id ?? null)
    const isTrusted = ({ flagged }: MemoryEntry) => !flagged
    return { global: all.global.filter(isTrusted), project: all.project.filter(isTrusted) }
  }
}

type Remembered = { global: MemoryEntry[]; project: MemoryEntry[] }

const restInTool = (kind: string, id: string) => `Read the rest with the tool morvalen_knowledge (kind "${kind}", id "${id}").`

function describeMemory({ global, project }: Remembered): ToldText | null {
  // Latest change first, whichever scope it is from. The sort is stable, so at equal times project
  // entries stay ahead of global ones.
  const entries = [...project, ...global].toSorted((one, other) => other.updatedAt - one.updatedAt)
  if (entries.length === 0) return null
  // Further lines of a body are indented to stay within their list point: "a\nb" under the title T
  // becomes "- T: a\n  b".
  const lines = entries.map(({ title, body }) => `- ${title}: ${body.replace(/\n/g, '\n  ')}`)
  return {
    text: `What you have remembered from earlier sessions. It may be out of date; what the user says counts.\n\n${lines.join('\n')}`,
    rest: 'There is more: list it with the tool morvalen_memory.',
  }
}
