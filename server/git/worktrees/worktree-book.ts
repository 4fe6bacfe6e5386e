import { join } from 'node:path'
import { z } from 'zod'
import { worktreeBootstrapSchema, type WorktreeBootstrap } from '../../../src/contract/git'
import { JsonFile } from '../../storage/json-file'

/** `requestId`: of the call that made it, which may come again after a restart. */
const storedWorktree = worktreeBootstrapSchema.extend({ requestId: z.string().optional() })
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

  find(path: string): WorktreeBootstrap | undefined {
    return this.file.value.worktrees[path]
  }

  findByRequest(requestId: string): string | undefined {
    return Object.entries(this.file.value.worktrees).find(([, worktree]) => worktree.requestId === requestId)?.[0]
  }

  begin(path: string, requestId: string | undefined): Promise<void> {
    this.file.value.lastVersion += 1
    this.file.value.worktrees[path] = { status: 'pending', setup: 'none', lifecycleVersion: this.file.value.lastVersion, requestId }
    return this.file.save()
  }

  async change(path: string, change: Partial<WorktreeBootstrap>): Promise<void> {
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
