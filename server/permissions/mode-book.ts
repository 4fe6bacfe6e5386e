import { join } from 'node:path'
import { z } from 'zod'
import { type PermissionMode, permissionMode, type PermissionModes } from '../../src/contract/permissions'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { oneAtATime } from '../../src/lib/in-turn'
import type { MessageStream } from '../opencode/stream/message-stream'
import { JsonFile } from '../storage/json-file'

/** An isolated space has a table of its own; everything else shares the one without a name. */
export type Scope = string

export function scopeOf(directory: string | null | undefined): Scope {
  return spaceIdOfDirectory(directory) ?? ''
}

type Table = { revision: number; modes: Map<string, PermissionMode> }

const storedTables = z.record(z.string(), z.object({ revision: z.number(), modes: z.record(z.string(), permissionMode) }))

/** What the other rooms know of the modes. */
export type PermissionModeBook = {
  /** The session's own choice. Sub-agents without one follow the session that they work for. `scope`: of its folder. */
  modeOf(scope: string, sessionId: string): PermissionMode | undefined
  /** Null forgets the session. */
  change(scope: string, sessionId: string, mode: PermissionMode | null): Promise<void>
}

/** The modes that the user chose, on disk. Every window hears of a change. */
export class ModeBook implements PermissionModeBook {
  readonly #tables: Map<Scope, Table>
  readonly #inTurn = oneAtATime()
  readonly #listeners: ((mode: PermissionMode | null) => void)[] = []

  private constructor(
    private readonly file: JsonFile<z.output<typeof storedTables>>,
    private readonly stream: MessageStream,
  ) {
    this.#tables = new Map(
      Object.entries(file.value).map(([scope, { revision, modes }]) => {
        return [scope, { revision, modes: new Map(Object.entries(modes)) }]
      }),
    )
  }

  static async open(dataDirectory: string, stream: MessageStream): Promise<ModeBook> {
    return new ModeBook(await JsonFile.open(join(dataDirectory, 'permission-modes.json'), {}, (raw) => storedTables.parse(raw)), stream)
  }

  /** Called for every choice, also for one that was made before: requests that still wait may be answered by it. */
  onChoice(listener: (mode: PermissionMode | null) => void): void {
    this.#listeners.push(listener)
  }

  table(scope: Scope): Required<PermissionModes> {
    const { revision, modes } = this.#tables.get(scope) ?? { revision: 0, modes: new Map() }
    return { revision, modes: Object.fromEntries(modes) }
  }

  modeOf(scope: Scope, sessionID: string): PermissionMode | undefined {
    return this.#tables.get(scope)?.modes.get(sessionID)
  }

  get isAnythingAutomatic(): boolean {
    return [...this.#tables.values()].some(({ modes }) => [...modes.values()].some((mode) => mode !== 'ask'))
  }

  async change(scope: Scope, sessionID: string, mode: PermissionMode | null): Promise<void> {
    await this.#inTurn(async () => {
      const { revision, modes: held } = this.#tables.get(scope) ?? { revision: 0, modes: new Map() }
      if (held.get(sessionID) === (mode ?? undefined)) return
      const modes = new Map(held)
      if (mode) modes.set(sessionID, mode)
      else modes.delete(sessionID)
      const table = { revision: revision + 1, modes }
      await this.file.change((tables) => ({ ...tables, [scope]: { revision: table.revision, modes: Object.fromEntries(modes) } }))
      this.#tables.set(scope, table)
      this.stream.publish({
        type: 'morvalen:permission-auto-accept.updated',
        properties: { ...this.table(scope), ...(scope && { spaceId: scope }) },
      })
    })
    for (const listener of this.#listeners) listener(mode)
  }
}
