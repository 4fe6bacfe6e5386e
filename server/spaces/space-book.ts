import { join } from 'node:path'
import { z } from 'zod'
import { idleStop, setupOutput, spaceFailure, spaceGrant, spaceNetwork } from '../../src/contract/spaces'
import { JsonFile } from '../storage/json-file'

const spaceRecord = z.object({
  id: z.string(),
  name: z.string(),
  /** As it was registered, and the top of its repository. */
  projectDirectory: z.string(),
  root: z.string(),
  /** Where its chats work. */
  directory: z.string(),
  state: z.enum(['preparing', 'running', 'exited', 'failed', 'missing']),
  step: z.enum(['image', 'create', 'copy', 'start', 'ready', 'failed']).nullable(),
  failure: spaceFailure.nullable(),
  network: spaceNetwork,
  /** With the variable in which its programs look for the key. */
  grants: z.array(spaceGrant.extend({ variable: z.string() })),
  setupCommands: z.array(z.string()),
  setup: setupOutput.shape.setup,
  setupOutput: z.string().nullable(),
  /** The commit that it began with. */
  start: z.string(),
  /** Which of its states the project has: the commit by which the space knows it, and its tree here. */
  base: z.object({ commit: z.string(), tree: z.string() }).nullable(),
  /** What the last writing into the project can be taken back to. */
  undo: z.object({ at: z.string(), base: z.object({ commit: z.string(), tree: z.string() }) }).nullable(),
  isApplicable: z.boolean(),
  /** Its chats, as OpenCode lists them. */
  sessions: z.array(z.unknown()),
})
export type SpaceRecord = z.output<typeof spaceRecord>

const book = z.object({ isEnabled: z.boolean(), idleStop, spaces: z.array(spaceRecord) })

/** The spaces on disk, the oldest first. No key is among it. */
export class SpaceBook {
  private constructor(private readonly file: JsonFile<z.output<typeof book>>) {}

  static async open(dataDirectory: string): Promise<SpaceBook> {
    const initial = { isEnabled: false, idleStop: { enabled: true, hours: 8 }, spaces: [] }
    return new SpaceBook(await JsonFile.open(join(dataDirectory, 'spaces.json'), initial, (raw) => book.parse(raw)))
  }

  get settings(): Pick<z.output<typeof book>, 'isEnabled' | 'idleStop'> {
    return this.file.value
  }

  changeSettings(change: Partial<SpaceBook['settings']>): Promise<void> {
    return this.file.change((value) => ({ ...value, ...change }))
  }

  get spaces(): readonly SpaceRecord[] {
    return this.file.value.spaces
  }

  find(id: string): SpaceRecord | undefined {
    return this.spaces.find((space) => space.id === id)
  }

  add(space: SpaceRecord): Promise<void> {
    return this.file.change((value) => ({ ...value, spaces: [...value.spaces, space] }))
  }

  change(id: string, change: Partial<SpaceRecord>): Promise<void> {
    return this.file.change((value) => ({ ...value, spaces: value.spaces.map((space) => (space.id === id ? { ...space, ...change } : space)) }))
  }

  remove(id: string): Promise<void> {
    return this.file.change((value) => ({ ...value, spaces: value.spaces.filter((space) => space.id !== id) }))
  }
}
