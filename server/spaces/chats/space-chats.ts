/*
 * Ties the copies of chats and of an agent's answers to the book of spaces and to the link with
 * OpenCode. Events mark chats as outdated, and `keepAll` copies these while the space runs,
 * together with the list of sessions. For a space that is still, the link puts its questions to
 * `#answer`, which reads the copies. Once a space has gone, `leave` and `#delete` keep the book,
 * the files and the link in step until its last chat is deleted.
 */
import type { SessionInfo } from '@opencode/client'
import { join } from 'node:path'
import { decodeAddress } from '../../../src/lib/decode-address'
import type { JoinedLink } from '../../opencode/link/joined-link'
import type { OpenCodeEvent } from '../../opencode/link/open-code-link'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import { deletedSpace } from '../refusals'
import type { SpaceBook } from '../space-book'
import { KeptAnswers } from './kept-answers'
import { KeptChats, type Keeping } from './kept-chats'

type Needs = { environment: Pick<Environment, 'dataDirectory'>; openCode: JoinedLink; log: Log }

/** Keeps the chats of spaces readable when these don't run any more, or are gone. */
export class SpaceChats {
  readonly #chats: KeptChats
  readonly #answers: KeptAnswers

  constructor(
    private readonly needs: Needs,
    private readonly book: SpaceBook,
  ) {
    // Both stores write into the same subfolder of a space, so forgetting a space as a whole
    // removes its chats and its `answers.json` together.
    const folder = join(needs.environment.dataDirectory, 'space-chats')
    this.#chats = new KeptChats(folder, needs.openCode, needs.log)
    this.#answers = new KeptAnswers(folder, needs.openCode)
    needs.openCode.answerForStill = (...question) => this.#answer(...question)
  }

  hear(id: string, { type, data: { sessionID } }: OpenCodeEvent): void {
    if (typeof sessionID !== 'string') return
    if (type !== 'session.deleted') return this.#chats.noteChange(sessionID)
    void this.#chats.forget(id, sessionID)
    void this.keepList(id)
  }

  /** While the space runs: after each turn, as its container may end at any time, and before it is stopped. */
  async keepAll(id: string, secrets: readonly string[]): Promise<void> {
    const { openCode, log } = this.needs
    try {
      const sessions = await openCode.listSpaceSessions(id)
      // Reads only chats that have changed or lack a copy, which keeps a call after each turn
      // cheap.
      await this.#chats.keep(id, sessions, { isRunning: true })
      // Looked up after the copying, since the space may have left the book in the meantime.
      const space = this.book.find(id)
      if (!space) return
      await this.book.change(id, { sessions })
      await this.#answers.keep(id, space.directory, secrets)
    } catch (error) {
      log.warn('spaces', 'The chats of a space could not be kept', error)
    }
  }

  /** So that a chat that was deleted, or cut off with its space, counts as that when nothing runs there. */
  async keepList(id: string): Promise<void> {
    if (!this.book.find(id)) return
    await this.book
      .change(id, { sessions: await this.needs.openCode.listSpaceSessions(id) })
      .catch((error: unknown) => this.needs.log.warn('spaces', 'The list of a space’s chats could not be written down', error))
  }

  /** Answers which chats will be there without the space. */
  async keepForArchive(id: string, options: { isRunning: boolean }): Promise<Keeping> {
    // With `isRunning: false` nothing is asked for: chats that have a copy count as kept, the
    // others as failed.
    return this.#chats.keep(id, await this.needs.openCode.listSpaceSessions(id), options)
  }

  /** The space has gone, and these chats of it stay. */
  async leave(id: string, kept: readonly SessionInfo[]): Promise<void> {
    const { openCode } = this.needs
    // The link drops the space with all its sessions before it gets it back with just the kept
    // ones.
    await this.book.remove(id, kept)
    openCode.removeSpace(id)
    if (kept.length > 0) openCode.addSpace(id, kept)
    else await this.#chats.forget(id)
  }

  async #answer(id: string, path: string, method: string): Promise<Response | null> {
    const kept = method === 'GET' ? ((await this.#chats.answer(id, path)) ?? (await this.#answers.answer(id, path))) : null
    const deleted = this.book.deleted.find((space) => space.id === id)
    // A space that isn't deleted gets null here, even for a DELETE.
    if (kept || !deleted) return kept
    // Matches a session's own address only: `/api/session/a` gives `a`, while
    // `/api/session/a/message` gives an empty id and so ends in the refusal below.
    const sessionId = decodeAddress(/^\/api\/session\/([^/?]+)$/.exec(path)?.[1] ?? '')
    if (method !== 'DELETE' || !sessionId) throw deletedSpace()
    await this.#delete(
      id,
      sessionId,
      (deleted.sessions as SessionInfo[]).filter((session) => session.id !== sessionId),
    )
    return new Response(null, { status: 204 })
  }

  async #delete(id: string, sessionId: string, left: readonly SessionInfo[]): Promise<void> {
    const { openCode } = this.needs
    await this.book.changeDeleted(id, left)
    // Without an id the whole folder of the space goes, as no chat is left that needs it.
    await this.#chats.forget(id, left.length > 0 ? sessionId : undefined)
    openCode.dropSession(id, sessionId)
    if (left.length === 0) openCode.removeSpace(id)
  }
}
