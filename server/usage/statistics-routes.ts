import type { UsageStats } from '../../src/contract/usage'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { SessionUsages } from './session-usage'
import { sumUsage } from './sum-usage'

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
    await usages.refreshAll().catch(() => {
      throw new HttpFailure(502, 'The sessions could not be read from OpenCode.')
    })
    return answerJson({ ...(await sumUsage(usages.sessions.values(), question)), unread: usages.unread } satisfies UsageStats)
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
