import { join } from 'node:path'
import { z } from 'zod'
import type { ServerEvents } from '../../src/contract/opencode'
import { idleStop, setupOutput, spaceEntry, spaceFailure, spaceGrant, spaceNetwork } from '../../src/contract/spaces'
import type { MessageStream } from '../opencode/stream/message-stream'
import { JsonFile } from '../storage/json-file'
import { SpaceRepository } from './changes/space-repository'
import { enginePrograms } from './engine/engine'
import { unknownSpace } from './refusals'

/** The commit by which a space knows a state of its files, and their tree here. */
const filesState = z.object({ commit: z.string(), tree: z.string() })

const spaceRecord = z.object({
  id: z.string(),
  name: z.string(),
  /** As it was registered, and the top of its repository. */
  projectDirectory: z.string(),
  root: z.string(),
  /** Where its chats work. */
  directory: z.string(),
  /** Where its container is; null: on this machine. */
  machine: z.string().nullable().default(null),
  /** The program that has made the container. Others know nothing of it. */
  engine: z.enum(enginePrograms).nullable().default(null),
  /** "unreachable": it ran when its engine was last heard of. */
  state: z.enum(['preparing', 'running', 'exited', 'failed', 'missing', 'unreachable']),
  step: z.enum(['image', 'create', 'copy', 'start', 'ready', 'failed']).nullable(),
  failure: spaceFailure.nullable(),
  network: spaceNetwork,
  /** Domains that were refused and about which the user has not decided yet, and those that stay closed. */
  wanted: z.array(z.string()).default([]),
  declined: z.array(z.string()).default([]),
  /** With the variable in which its programs look for the key. */
  grants: z.array(spaceGrant.extend({ variable: z.string() })),
  setupCommands: z.array(z.string()),
  setup: setupOutput.shape.setup,
  setupOutput: z.string().nullable(),
  /** The commit that it began with. */
  start: z.string(),
  /** Which of its states the project has. */
  base: filesState.nullable(),
  /** The repositories within it as they were at its start, and whether there are others by now, which never go into the project. */
  inner: z.array(z.string()).default([]),
  hasOthers: z.boolean().default(false),
  /** Branches and the like with work that goes with the space. */
  otherWork: z.array(z.string()).default([]),
  /** What the last writing into the project can be taken back to. `id`: of that writing. */
  undo: z.object({ id: z.string().default(''), at: z.string(), base: filesState }).nullable(),
  /** What is being written into the project, or was when the server ended. */
  writing: z.object({ id: z.string(), at: z.string(), to: filesState }).nullable().default(null),
  /** What has become of a writing that an earlier server did not finish, as long as the user doesn't know. */
  interruption: spaceEntry.shape.interruption.default(null),
  /** The commit of the files that were brought over as a branch. */
  inBranch: z.string().nullable().default(null),
  isApplicable: z.boolean(),
  /** Somebody has looked for changes after the last of them could be made. */
  isLookedThrough: z.boolean().default(false),
  /** The space's chats, as OpenCode lists them. */
  sessions: z.array(z.unknown()),
})
export type SpaceRecord = z.output<typeof spaceRecord>

/** A space that was deleted, as long as there are chats of it. */
const deletedSpace = spaceRecord
  .pick({ id: true, name: true, directory: true, sessions: true })
  .extend({ projectDirectory: z.string().optional() })
export type DeletedSpace = z.output<typeof deletedSpace>

const book = z.object({
  isEnabled: z.boolean(),
  idleStop,
  /** Whose engine runs spaces beside that of this machine. */
  machine: z.string().nullable().default(null),
  spaces: z.array(spaceRecord),
  deleted: z.array(deletedSpace).default([]),
  /** Spaces that were deleted while no engine could remove their containers. */
  leftBehind: z.array(z.string()).default([]),
  /** Images that this server has fetched. Others may be there for something else. */
  fetchedImages: z.array(z.string()).default([]),
})

/** The spaces on disk, the oldest first. No key is among it. */
export class SpaceBook {
  private constructor(
    private readonly file: JsonFile<z.output<typeof book>>,
    /** What this server keeps of all spaces beside their records. */
    readonly folder: string,
    private readonly stream: MessageStream,
  ) {}

  static async open(dataDirectory: string, stream: MessageStream): Promise<SpaceBook> {
    const initial = {
      isEnabled: false,
      idleStop: { enabled: true, hours: 8 },
      machine: null,
      spaces: [],
      deleted: [],
      leftBehind: [],
      fetchedImages: [],
    }
    const file = await JsonFile.open(join(dataDirectory, 'spaces.json'), initial, (raw) => book.parse(raw))
    return new SpaceBook(file, join(dataDirectory, 'spaces'), stream)
  }

  get settings(): Pick<z.output<typeof book>, 'isEnabled' | 'idleStop' | 'machine'> {
    return this.file.value
  }

  get fetchedImages(): readonly string[] {
    return this.file.value.fetchedImages
  }

  noteImage(image: string, isFetched: boolean): Promise<void> {
    return this.file.change((value) => {
      const others = value.fetchedImages.filter((name) => name !== image)
      return { ...value, fetchedImages: isFetched ? [...others, image] : others }
    })
  }

  get leftBehind(): readonly string[] {
    return this.file.value.leftBehind
  }

  async noteLeftBehind(id: string, isLeft: boolean): Promise<void> {
    if (isLeft === this.leftBehind.includes(id)) return
    await this.file.change((value) => ({
      ...value,
      leftBehind: isLeft ? [...value.leftBehind, id] : value.leftBehind.filter((other) => other !== id),
    }))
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

  require(id: string): SpaceRecord {
    const space = this.find(id)
    if (!space) throw unknownSpace()
    return space
  }

  folderOf(id: string): string {
    return join(this.folder, id)
  }

  repositoryOf(id: string): SpaceRepository {
    return new SpaceRepository(join(this.folderOf(id), 'repository'))
  }

  add(space: SpaceRecord): Promise<void> {
    return this.file.change((value) => ({ ...value, spaces: [...value.spaces, space] }))
  }

  change(id: string, change: Partial<SpaceRecord>): Promise<void> {
    return this.file.change((value) => ({
      ...value,
      spaces: value.spaces.map((space) => (space.id === id ? { ...space, ...change } : space)),
    }))
  }

  /** For what the windows show. */
  async changeAndTell(id: string, change: Partial<SpaceRecord>): Promise<void> {
    await this.change(id, change)
    const { step, state, failure } = this.require(id)
    this.stream.publish({
      type: 'morvalen:space-progress',
      properties: { spaceId: id, step, state, failure } satisfies ServerEvents['morvalen:space-progress'],
    })
  }

  get deleted(): readonly DeletedSpace[] {
    return this.file.value.deleted
  }

  /** `sessions`: the chats of it that stay. */
  remove(id: string, sessions: readonly unknown[]): Promise<void> {
    return this.file.change((value) => {
      const { name, directory, projectDirectory } = value.spaces.find((space) => space.id === id)!
      const space = { id, name, directory, projectDirectory, sessions: [...sessions] }
      const deleted = sessions.length > 0 ? [...value.deleted, space] : value.deleted
      return { ...value, spaces: value.spaces.filter((space) => space.id !== id), deleted }
    })
  }

  /** Forgets the deleted space with its last chat. */
  changeDeleted(id: string, sessions: readonly unknown[]): Promise<void> {
    return this.file.change((value) => {
      const deleted = value.deleted.map((space) => (space.id === id ? { ...space, sessions: [...sessions] } : space))
      return { ...value, deleted: deleted.filter((space) => space.sessions.length > 0) }
    })
  }
}
