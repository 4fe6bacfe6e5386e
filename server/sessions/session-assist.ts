import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import { z } from 'zod'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readSetting } from '../../src/contract/settings'
import { readJsonReply } from '../../src/lib/read-json-reply'
import { generateWithSmallModel } from '../config/models/small-model'
import { HttpFailure } from '../http/failure'
import { isSessionGone, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { Room, Services } from '../services'
import { goalOf } from './session-book'

/** A session that goes on at once, with a queued message for instance, costs no call of a model. */
const quietTime = 1_500
const longestText = 4_000

const system = `You help a person pick up their work with a coding agent. You get the last request and the agent's reply to it.

Answer with one JSON object and nothing else:
{"recap": string, "suggestion": string, "done": boolean, "review": boolean}

- "recap": one sentence that says where the work stands.
- "suggestion": the short prompt that the person would most likely send next, in their voice. Empty when there is no clear next step.
- "done": true only when the request is fulfilled and nothing is left open.
- "review": true only when the reply tells of files that were changed.
Write in the person's language.`

const text = z
  .string()
  .transform((value) => value.trim().slice(0, 1_000))
  .catch('')
const modelAnswer = z.object({ recap: text, suggestion: text, done: z.boolean().catch(false), review: z.boolean().catch(false) })

/** After a finished turn the small model notes with the session where the work stands and what could come next. */
export const sessionAssistRoom: Room = (_routes, services) => {
  const running = new Map<string, AbortController>()
  let hasNoted = false
  const noteUnusableAnswer = () => {
    if (!hasNoted)
      services.log.warn('sessions', 'The model for small tasks does not answer in the form it is asked for: sessions get no recaps.')
    hasNoted = true
  }
  services.openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted' && !type.startsWith('session.execution.')) return
    const sessionId = String(data.sessionID)
    running.get(sessionId)?.abort()
    running.delete(sessionId)
    if (type === 'session.execution.succeeded') begin(sessionId)
  })
  services.sessions.onMetadata((sessionId, metadata, before) => {
    // The session has rested since its last turn.
    if (goalOf(before)?.status === 'active' && goalOf(metadata)?.status === 'complete') begin(sessionId)
  })

  function begin(sessionId: string): void {
    const job = new AbortController()
    running.set(sessionId, job)
    setTimeout(() => {
      writeAssist(services, sessionId, job.signal)
        .catch(async (error) => {
          const hasNoModel = error instanceof HttpFailure && error.status === 404
          const isExpected = job.signal.aborted || hasNoModel || !services.openCode.state().ready
          if (error instanceof UnusableAnswer) return noteUnusableAnswer()
          // OpenCode's word that a session was deleted may come after its refusal.
          if (isExpected || (await isSessionGone(services.openCode, sessionId))) return
          services.log.warn('sessions', 'A session got no recap', error)
        })
        .finally(() => running.get(sessionId) === job && running.delete(sessionId))
    }, quietTime).unref()
  }
}

/** Small models don't always answer in the form they were asked for. */
class UnusableAnswer extends Error {}

async function writeAssist(services: Services, sessionId: string, signal: AbortSignal): Promise<void> {
  const { openCode, sessions, settings } = services
  const { morvalen: own } = sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }
  const wantsRecap = readSetting(settings.read(), 'sessionRecapEnabled')
  const wantsSuggestion = readSetting(settings.read(), 'sessionSuggestionEnabled')
  const wantsVerdict = readSetting(settings.read(), 'sessionWorkEnabled') && own?.work?.state === 'open'
  const offersReview = readSetting(settings.read(), 'sessionReviewOfferEnabled')
  // Turns towards a goal follow each other, and are judged already.
  const isPursuingGoal = own?.goal?.status === 'active' && readSetting(settings.read(), 'sessionGoalEnabled')
  if (signal.aborted || own?.kind === 'btw' || isPursuingGoal || !(wantsRecap || wantsSuggestion || wantsVerdict || offersReview)) return

  const path = sessionPath(sessionId)
  const { parentID, location, model, time } = await readOpenCodeData<SessionInfo>(openCode, path, null)
  if (parentID) return
  const exchange = readLastExchange(await readOpenCodeData<SessionMessageInfo[]>(openCode, `${path}/message?limit=30`, null))
  if (!exchange) return
  // Nobody asked for this, so the conversation goes to no provider that does not have it already.
  const request = { system, prompt: exchange.prompt, preferredProviderID: model?.providerID, preferredModelID: model?.id }
  const restricted = { ...request, restrictToPreferredProvider: Boolean(model) }
  const reply = await generateWithSmallModel(services, restricted, location.directory, signal)
  const answer = modelAnswer.safeParse(readJsonReply(reply.text)).data
  if (!answer) throw new UnusableAnswer()
  if (signal.aborted) return
  const { recap, suggestion, done, review } = answer

  // OpenCode's clock may be ahead of this one.
  const made = { forMessageID: exchange.answerId, generatedAt: Math.max(Date.now(), time.idle ?? 0) }
  const assist = { recap: wantsRecap ? recap : '', suggestion: wantsSuggestion ? suggestion : '', ...made }
  const verdict = { done, review: offersReview && done && review, ...made }
  const notes: MorvalenMetadata = { assist, ...((wantsVerdict || offersReview) && { verdict }) }
  await sessions.patchMetadata(sessionId, { morvalen: notes })
}

/** `messages`: the newest first. Null when the last prompt got no answer in words. */
function readLastExchange(messages: readonly SessionMessageInfo[]): { prompt: string; answerId: string } | null {
  const answer = messages.find(({ type }) => type === 'assistant' || type === 'user')
  if (answer?.type !== 'assistant') return null
  const reply = answer.content
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
    .trim()
  const request = messages.find((message) => message.type === 'user')?.text.trim() ?? ''
  const prompt = `The request:\n${request.slice(0, longestText)}\n\nThe reply of the agent:\n${reply.slice(-longestText)}`
  return reply ? { prompt, answerId: answer.id } : null
}
