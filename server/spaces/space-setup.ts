/*
 * Lets one run of setup commands at a time into a space, writes each report of their progress into
 * the book and tells the windows. When a run ends without an error, it looks for changes the
 * commands have left.
 */
import type { ServerEvents } from '../../src/contract/opencode'
import type { MessageStream } from '../opencode/stream/message-stream'
import type { RunningSpaces } from './running-spaces'
import { runSetupCommands } from './setup-commands'
import type { SpaceBook } from './space-book'
import { SpaceError } from './space-error'
import type { SpaceLosses } from './space-losses'

type Parts = { book: SpaceBook; running: RunningSpaces; losses: SpaceLosses }

/** Runs the setup commands of spaces and notes how far they are. */
export class SpaceSetup {
  /** Spaces in which they run, also before that is written down. */
  readonly #atWork = new Set<string>()

  constructor(
    private readonly stream: MessageStream,
    private readonly parts: Parts,
  ) {}

  refuseWhileRunning(id: string): void {
    if (this.#atWork.has(id) || this.parts.book.require(id).setup?.state === 'running')
      throw new SpaceError('space_busy', 'The setup commands of this space are running already.')
  }

  async run(id: string, commands = this.parts.book.require(id).setupCommands): Promise<void> {
    // No await lies between this check and the mark below, so two calls cannot both pass.
    this.refuseWhileRunning(id)
    if (commands.length === 0) return
    this.#atWork.add(id)
    await this.#run(id, commands).finally(() => this.#atWork.delete(id))
    await this.parts.losses.tryToLookForChanges(id)
  }

  async #run(id: string, commands: readonly string[]): Promise<void> {
    const { book, running } = this.parts
    const place = await running.requirePlace(id)
    // Replaces the folder of the place, since the project may lie below the root of its checkout.
    const folder = book.require(id).directory
    await runSetupCommands({ ...place, folder }, commands, async (setup, setupOutput) => {
      const held = book.find(id)
      // The same start time with a state other than 'running' means that this run was ended in the
      // book meanwhile, and a late report must not revive it. An older run's record has another
      // start time and is overwritten.
      const isInterrupted = held?.setup?.startedAt === setup.startedAt && held.setup.state !== 'running'
      if (!held || isInterrupted) return false
      await book.change(id, { setup, setupOutput })
      this.stream.publish({ type: 'morvalen:space-setup', properties: { spaceId: id } satisfies ServerEvents['morvalen:space-setup'] })
      return true
    })
  }
}
