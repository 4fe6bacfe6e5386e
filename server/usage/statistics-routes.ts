import { setTimeout as wait } from 'node:timers/promises'
import type { UsageAnswer } from '../../src/contract/usage'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { SessionUsages } from './session-usage'
import { sumUsage } from './sum-usage'

/** Whoever looks at the usage sees how far the reading is. */
const longestWait = 1_000

/** Where tokens and money went. Nothing is read before somebody asks. */
export const statisticsRoom: Room = ({ http }, services) => {
  const usages = new SessionUsages(services)

  http.get('/api/session/stats', async ({ req }) => {
    const { from, to, timezone = 'UTC' } = req.query()
    const question = {
      from: readTime(from),
      to: readTime(to) ?? Date.now() + 1,
      timezone: checkTimezone(timezone),
      directories: req.queries('directory') ?? [],
      except: req.queries('except') ?? [],
    }
    const since = question.from ?? 0
    const isRead = usages.refreshAll(since).then(() => true)
    const isWhole = await Promise.race([isRead, wait(longestWait, false, { ref: false })]).catch(() => {
      throw new HttpFailure(502, 'The sessions could not be read from OpenCode.')
    })
    if (!isWhole) return answerJson({ reading: usages.progress(since) } satisfies UsageAnswer)
    const sums = await sumUsage(await usages.list(), question)
    return answerJson({ ...sums, unread: usages.countUnread(since) } satisfies UsageAnswer)
  })
}

function readTime(text: string | undefined): number | null {
  if (!text) return null
  const time = Number(text)
  if (!Number.isFinite(time)) throw new HttpFailure(400, 'The period must be given in milliseconds.')
  return time
}

function checkTimezone(timeZone: string): string {
  try {
    return new Intl.DateTimeFormat('en', { timeZone }).resolvedOptions().timeZone
  } catch {
    throw new HttpFailure(400, 'This time zone is not known.')
  }
}
