import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { z } from 'zod'
import type { Log } from '../log'
import { writeFileSafely } from './json-file'

// What this server makes outside its data folder, such as the draft of a file beside that file, is noted in the data folder before
// it is made, and struck off when it is gone. So the next server finds whatever a killed one has left.

/** Where the notes of this process lie, one file each. Null: no server is open, and nothing outlives the process. */
let folder: string | null = null
const kinds = new Map<string, TraceKind<unknown>>()

/** One thing that lies outside the data folder, or is about to. */
export class Trace<Data> {
  constructor(
    private readonly kind: TraceKind<Data>,
    private readonly file: string | null,
    public data: Data,
    /** False: its maker is still at it. True: it waits for somebody, or its maker was killed. */
    public isLeft: boolean,
  ) {
    kind.all.add(this)
  }

  /** Where the data folder takes no more, the work goes on. Only a crash would then leave something behind. */
  async change(data: Data): Promise<void> {
    this.data = data
    if (this.file) await writeFileSafely(this.file, JSON.stringify(data)).catch(() => {})
  }

  async strike(): Promise<void> {
    this.kind.all.delete(this)
    if (this.file) await rm(this.file, { force: true }).catch(() => {})
  }
}

/** `clearUp` gets what a killed server has left, and strikes off what is gone. Without it others look through `all`. */
export class TraceKind<Data> {
  readonly all = new Set<Trace<Data>>()

  constructor(
    readonly name: string,
    readonly schema: z.ZodType<Data>,
    readonly clearUp?: (trace: Trace<Data>) => Promise<void>,
  ) {
    kinds.set(name, this as TraceKind<unknown>)
  }

  async note(data: Data): Promise<Trace<Data>> {
    const trace = new Trace(this, folder && join(folder, `${this.name}-${randomUUID()}.json`), data, false)
    await trace.change(data)
    return trace
  }
}

/** Reads what is noted in the data folder, and begins to clear up. Nobody has to wait for the end of that. */
export async function openTraces(dataDirectory: string, log: Log): Promise<void> {
  folder = join(dataDirectory, 'traces')
  for (const { all } of kinds.values()) all.clear()
  for (const name of await readdir(folder).catch(() => [])) {
    const kind = kinds.get(name.split('-', 1)[0]!)
    const file = join(folder, name)
    const data = kind?.schema.safeParse(
      await readFile(file, 'utf8')
        .then(JSON.parse)
        .catch(() => null),
    ).data
    if (!kind || data === undefined) continue
    const trace = new Trace(kind, file, data, true)
    kind.clearUp?.(trace).catch((error: unknown) => log.warn('storage', `What ${name} tells of could not be cleared up`, error))
  }
}
