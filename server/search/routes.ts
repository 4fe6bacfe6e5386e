/*
 * Adds the calls for searching messages and for the state of their index, all on one MessageIndex.
 * A search has the index refreshed, picks the sessions that are asked for and passes them to
 * `findHits`. The calls for the state share one running refresh and remember whether the last one
 * failed. Both kinds stop waiting for a refresh of all sessions after a second and answer with
 * what is there.
 */
import { setTimeout as wait } from 'node:timers/promises'
import {
  isSearchableMessageQuery,
  type MessageIndexStatus,
  messageQueryTerms,
  messageRoleSchema,
  mostMessageHits,
  type MessageSearchResult,
} from '../../src/contract/message-search'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readSetting } from '../../src/contract/settings'
import { isPathWithin } from '../../src/lib/paths'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { findHits } from './find-hits'
import { MessageIndex } from './message-index'

/** The very first search of a long history answers with what is read by then. The reading goes on, and the window asks again. */
const longestWait = 1_000

/** Finds words in the messages of one session, or of all. */
export const searchRoom: Room = ({ http }, services) => {
  const index = new MessageIndex(services)
  // Asked anew on each call, so that the switch works without a restart.
  const isOn = () => readSetting(services.settings.read(), 'messageSearchEnabled')
  /** It has all messages of its session once more, and goes without a question: nobody is led there to write. */
  const isSideConversation = (id: string) => (services.sessions.metadata(id) as { morvalen?: MorvalenMetadata }).morvalen?.kind === 'btw'

  http.get('/api/morvalen/message-search', async (context) => {
    if (!isOn()) throw new HttpFailure(503, 'Searching messages is switched off.')
    const { q = '', session, role, reasoning, order, before, limit } = context.req.query()
    if (!isSearchableMessageQuery(q)) return answerJson({ status: 'query-too-short' } satisfies MessageSearchResult)
    // A finished reading yields undefined and the clock yields true, so `isReading` tells which
    // came first. For one session there is no clock, and the answer waits for the reading.
    const reading = (session ? index.refreshSession(session) : index.refreshAll()).then(() => undefined)
    const isReading = await Promise.race([reading, ...(session ? [] : [wait(longestWait, true as const, { ref: false })])]).catch(() => {
      throw new HttpFailure(502, 'The messages could not be read from OpenCode.')
    })

    const directories = context.req.queries('directory') ?? []
    const all = [...index.sessions.values()]
    // A side conversation has to be named by its id; otherwise its copied messages would be found
    // twice.
    const wanted = all.filter(({ id, directory }) => {
      const isAsked = session ? id === session : !isSideConversation(id)
      return isAsked && (directories.length === 0 || directories.some((folder) => isPathWithin(directory, folder)))
    })
    // An unknown role leaves no roles, and so no hits. A limit that is missing, 0 or no number
    // becomes 50, '-3' becomes 1, and '2.9' becomes 2.
    const found = await findHits(wanted, {
      terms: messageQueryTerms(q),
      roles: messageRoleSchema.options.filter((known) => (!role || known === role) && (reasoning !== '0' || known !== 'reasoning')),
      order: order === 'asc' ? 'asc' : 'desc',
      limit: Math.min(Math.max(Math.floor(Number(limit)) || 50, 1), mostMessageHits),
      before,
    })
    // Counts the whole index, not only the sessions searched.
    const messages = all.reduce((sum, { texts }) => sum + texts.length, 0)
    return answerJson({ status: 'ok', ...found, index: { sessions: all.length, messages }, isReading } satisfies MessageSearchResult)
  })

  let reading: Promise<void> | null = null
  let hasFailed = false

  /** Whoever looks at the state of the index wants it to be complete. */
  async function complete(): Promise<void> {
    // Calls that come meanwhile join the refresh under way. Its failure is turned into a value, so
    // waiting for it does not throw, and the next call after it tries again.
    reading ??= index
      .refreshAll()
      .then(
        () => false,
        () => true,
      )
      .then((failed) => {
        hasFailed = failed
        reading = null
      })
    await Promise.race([reading, wait(longestWait, undefined, { ref: false })])
  }

  async function answerStatus(): Promise<Response> {
    // Read first, because nothing is awaited below: the counts, the state and the progress belong
    // to the same moment.
    const sizeBytes = await index.readSize()
    if (!isOn()) return answerJson({ state: 'off', sizeBytes } satisfies MessageIndexStatus)
    const sessions = [...index.sessions.values()]
    const messages = sessions.reduce((sum, { texts }) => sum + texts.length, 0)
    const backfill = { state: reading ? ('running' as const) : ('done' as const), ...index.progress() }
    const state = hasFailed ? 'failed' : 'on'
    return answerJson({ state, sizeBytes, index: { sessions: sessions.length, messages, backfill } } satisfies MessageIndexStatus)
  }

  const path = '/api/morvalen/message-search/index'
  http.get(path, async () => {
    if (isOn()) await complete()
    return answerStatus()
  })
  // Clears the index even while searching is off, and fills it again only when it is on.
  http.post(path, async () => {
    await index.clear()
    if (isOn()) await complete()
    return answerStatus()
  })
}
