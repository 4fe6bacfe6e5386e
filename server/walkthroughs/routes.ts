/*
 * Answers the HTTP calls about walkthroughs: reading one, asking for its stage, having it written
 * and cancelling that. The checkout comes from the folder that the request names, the change from
 * the query of a GET or the checked body of a POST, and both go to a Walkthroughs obtained through
 * the one `open`. Progress and cancelling concern work that another request has started, so they
 * have to reach the same object.
 */
import type { Context } from 'hono'
import { join } from 'node:path'
import { z } from 'zod'
import { cancelWalkthroughRequest, generateWalkthroughRequest, walkthrough, walkthroughSource } from '../../src/contract/walkthroughs'
import { readPath } from '../files/paths'
import { requireCheckout } from '../git/checkout'
import { findReadableFolder } from '../git/readable-folder'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { readPullFiles } from '../source-control/trackers/pull-files'
import { JsonFile, openWhenAsked } from '../storage/json-file'
import { type StoredWalkthroughs, Walkthroughs } from './walkthroughs'

/** Tours through a change. */
export const walkthroughsRoom: Room<'accounts'> = ({ http }, services) => {
  const path = join(services.environment.dataDirectory, 'walkthroughs.json')
  const open = openWhenAsked(async () => {
    const stored = await JsonFile.open<StoredWalkthroughs>(path, {}, (raw) => z.record(z.string(), walkthrough).parse(raw))
    return new Walkthroughs(services, stored, (pull) => readPullFiles(services, pull))
  })
  const checkoutOf = async ({ req: { raw } }: Context) =>
    requireCheckout(await findReadableFolder(services, raw, readPath(requestDirectory(raw))))

  // Arguments are evaluated from left to right: a folder that can't be found fails before a
  // malformed source does.
  http.get('/api/walkthrough', async (context) => {
    return answerJson(await (await open()).read(await checkoutOf(context), readSource(context), context.req.query('model')))
  })

  http.get('/api/walkthrough/progress', async (context) => {
    return answerJson({ stage: (await open()).stageOf(await checkoutOf(context), readSource(context)) })
  })

  http.post('/api/walkthrough/generate', async (context) => {
    const request = await readBody(context.req.raw, generateWalkthroughRequest)
    return answerJson(await (await open()).generate(await checkoutOf(context), request))
  })

  http.post('/api/walkthrough/cancel', async (context) => {
    const { source } = await readBody(context.req.raw, cancelWalkthroughRequest)
    return answerJson({ cancelled: (await open()).cancel(await checkoutOf(context), source) })
  })
}

function readSource({ req }: Context) {
  try {
    // A missing `source` becomes an empty text, which is no JSON, so it ends in the same 400 as
    // broken JSON or a change of unknown form.
    return walkthroughSource.parse(JSON.parse(req.query('source') ?? ''))
  } catch {
    throw new HttpFailure(400, 'Which change?')
  }
}
