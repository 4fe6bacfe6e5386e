import { request } from 'node:http'
import type { Duplex } from 'node:stream'
import { z } from 'zod'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'

const probeSchema = z.object({ url: z.url({ protocol: /^https?$/ }).max(4000), directory: z.string().default('') })
const longestProbe = 1200

/** Whether a server that was just started answers yet, on this machine or in the isolated space of a folder. Nothing of its answer is told. */
export const probeRoom: Room = ({ http }, { spaces }) => {
  http.post('/api/system/probe-url', async ({ req }) => {
    const { url, directory } = await readBody(req.raw, probeSchema)
    const signal = AbortSignal.timeout(longestProbe)
    const spaceId = spaceIdOfDirectory(directory)
    if (spaceId) {
      const { port, protocol } = new URL(url)
      const way = await spaces.connect(spaceId, Number(port) || (protocol === 'https:' ? 443 : 80)).catch(() => null)
      return answerJson({ ok: way !== null && (await answersBy(way, url, signal)) })
    }
    const ok = await fetch(url, { redirect: 'manual', signal }).then(
      async (response) => {
        await response.body?.cancel()
        return true
      },
      // Few development servers have a certificate that this machine knows.
      ({ cause }: Error) => /CERT|SIGNATURE/.test((cause as NodeJS.ErrnoException | undefined)?.code ?? ''),
    )
    return answerJson({ ok })
  })
}

function answersBy(way: Duplex, url: string, signal: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    // Over TLS it refuses this question, which is an answer, too.
    way.once('data', () => resolve(true)).once('close', () => resolve(false))
    const question = request(url.replace(/^https:/, 'http:'), { createConnection: () => way, signal })
    question.on('response', () => question.destroy()).on('error', () => way.destroy())
    question.end()
  })
}
