import { dirname, join } from 'node:path'
import { z } from 'zod'
import { worktreeBootstrapSchema } from '../../../src/contract/git'
import { JsonFile } from '../../storage/json-file'

const storedWorktree = worktreeBootstrapSchema.extend({
  /** Of the call that made it, which may come again after a restart. */
  requestId: z.string().optional(),
  /** The folder of the project that it was made for, and the place of that in the worktree. */
  project: z.string().optional(),
  folder: z.string().optional(),
})
type StoredWorktree = z.output<typeof storedWorktree>
const storedSchema = z.object({ lastVersion: z.number(), worktrees: z.record(z.string(), storedWorktree) })
type Stored = z.output<typeof storedSchema>

/** The worktrees that this server made, by their folder, and how far each has come. */
export class WorktreeBook {
  private constructor(private readonly file: JsonFile<Stored>) {}

  static async open(dataDirectory: string): Promise<WorktreeBook> {
    const file = await JsonFile.open<Stored>(join(dataDirectory, 'worktrees.json'), { lastVersion: 0, worktrees: {} }, storedSchema.parse)
    for (const bootstrap of Object.values(file.value.worktrees)) {
      if (bootstrap.status !== 'pending' && bootstrap.setup !== 'running') continue
      const setup = bootstrap.setup === 'running' ? 'failed' : 'none'
      Object.assign(bootstrap, { status: 'failed', setup, error: 'The server was stopped while it set this worktree up.' })
    }
    return new WorktreeBook(file)
  }

  find(path: string): StoredWorktree | undefined {
    return this.file.value.worktrees[path]
  }

  /** The worktree that a folder lies in. */
  findAround(folder: string): string | undefined {
    for (let path = folder; ; path = dirname(path)) {
      if (this.find(path)) return path
      if (path === dirname(path)) return undefined
    }
  }

  /** Those of strangers, of which the user has not allowed everything. */
  listWithheld(): string[] {
    return Object.entries(this.file.value.worktrees).flatMap(([path, { withheld }]) => (withheld ? path : []))
  }

  findByRequest(requestId: string): string | undefined {
    return Object.entries(this.file.value.worktrees).find(([, worktree]) => worktree.requestId === requestId)?.[0]
  }

  begin(path: string, requestId: string | undefined): Promise<void> {
    this.file.value.lastVersion += 1
    this.file.value.worktrees[path] = { status: 'pending', setup: 'none', lifecycleVersion: this.file.value.lastVersion, requestId }
    return this.file.save()
  }

  async change(path: string, change: Partial<StoredWorktree>): Promise<void> {
    const known = this.find(path)
    if (!known) return
    this.file.value.worktrees[path] = { ...known, ...change }
    await this.file.save()
  }

  forget(path: string): Promise<void> {
    delete this.file.value.worktrees[path]
    return this.file.save()
  }
}
