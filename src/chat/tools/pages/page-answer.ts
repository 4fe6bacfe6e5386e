/*
 * Posts what a page submitted to the server, under the session and the tool call that it belongs
 * to.
 */
import { z } from 'zod'
import { callServer } from '../../../runtime/call-server'
import type { HtmlRenderSubmission } from './page-messages'

type PageAnswerRequest = HtmlRenderSubmission & { sessionId: string; callId: string }

/** Rejects with words that can be shown. */
export async function submitHtmlRenderAnswer({ sessionId, callId, ...answer }: PageAnswerRequest): Promise<void> {
  // Encoded, so that a slash inside an id cannot add a path segment.
  const path = `/api/morvalen/sessions/${encodeURIComponent(sessionId)}/pages/${encodeURIComponent(callId)}/answer`
  await callServer(path, z.unknown(), { method: 'POST', body: answer })
}
