import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import type { SettingsFile } from '../../settings/settings-file'
import { findInstalledOpenCode } from './installed-opencode'

/**
 * The OpenCode that is on this machine already. Who has worked with it in a terminal finds everything here at the first start,
 * without having set anything up. Once it has answered, the settings name it, where it can be changed.
 */
export class FoundOpenCode {
  #program: string | null = null

  constructor(
    private readonly environment: Pick<Environment, 'dataDirectory' | 'looksForOpenCode'>,
    private readonly settings: Pick<SettingsFile, 'read' | 'change'> | undefined,
    private readonly log: Log,
  ) {}

  get program(): string | null {
    return this.#program
  }

  /** Nobody's choice is changed, and no chat with the demonstration agent goes out of sight. */
  async look(): Promise<void> {
    const { looksForOpenCode, dataDirectory } = this.environment
    if (!looksForOpenCode || !this.settings || this.settings.read().opencodeBinary !== undefined) return
    const chats = await readdir(join(dataDirectory, 'agent', 'sessions')).catch(() => [])
    if (chats.length === 0) this.#program = await findInstalledOpenCode()
  }

  /** Told whether the program that was started answers. True: it was this one, and another one is to take its place. */
  judge(isUsable: boolean): boolean {
    const program = this.#program
    if (program === null) return false
    if (!isUsable) {
      this.#program = null
      this.log.warn('opencode', `${program} can't be used, so the demonstration agent answers.`)
      return true
    }
    const keep = this.settings?.change({ opencodeBinary: program })
    void keep?.then(
      () => (this.#program = null),
      (error: unknown) => this.log.warn('opencode', `The settings could not be written`, error),
    )
    return false
  }
}
