import { z } from 'zod'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'

const probeSchema = z.object({ url: z.url({ protocol: /^https?$/ }).max(4000) })
const longestProbe = 1200

/** Whether a server that was just started answers yet. Nothing of its answer is told. */
export const probeRoom: Room = ({ http }) => {
  http.post('/api/system/probe-url', async ({ req }) => {
    const { url } = await readBody(req.raw, probeSchema)
    const signal = AbortSignal.timeout(longestProbe)
    const ok = await fetch(url, { redirect: 'manual', signal }).then(
      async (response) => {
        await response.body?.cancel()
        return true
      },
      () => false,
    )
    return answerJson({ ok })
  })
}
