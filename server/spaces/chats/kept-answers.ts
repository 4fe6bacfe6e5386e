import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import { writeFileSafely } from '../../storage/json-file'

/** What a window reads beside a chat, again and again until it has it. */
const keptPaths = ['/api/agent', '/api/command', '/api/location', '/api/mcp', '/api/model', '/api/model/default', '/api/vcs']
/** Where nothing runs, nobody asks anything either. A configuration may hold keys, so none is written down. */
const nothing: Record<string, unknown> = {
  '/api/config': [],
  '/api/form': { data: [] },
  '/api/permission/request': { data: [] },
  '/api/shell': { data: [] },
  '/api/session/active': { data: {} },
}

/** In milliseconds. */
const longestAnswer = 10_000
const answers = z.record(z.string(), z.string())

/** What the agent of a space has answered last about itself, for when it doesn't run. */
export class KeptAnswers {
  constructor(
    private readonly folder: string,
    private readonly openCode: Pick<OpenCodeLink, 'request'>,
  ) {}

  #fileOf(spaceId: string): string {
    return join(this.folder, spaceId, 'answers.json')
  }

  /** `secrets`: no answer with one of them is written down. */
  async keep(spaceId: string, directory: string, secrets: readonly string[]): Promise<void> {
    const read = async (path: string) => {
      const answer = await this.openCode.request(path, { directory, signal: AbortSignal.timeout(longestAnswer) }).catch(() => null)
      const text = answer?.ok ? await answer.text().catch(() => '') : ''
      return text === '' || secrets.some((secret) => text.includes(JSON.stringify(secret).slice(1, -1))) ? [] : [[path, text]]
    }
    const found = Object.fromEntries((await Promise.all(keptPaths.map(read))).flat())
    if (Object.keys(found).length > 0) await writeFileSafely(this.#fileOf(spaceId), JSON.stringify(found))
  }

  async answer(spaceId: string, path: string): Promise<Response | null> {
    const { pathname } = new URL(path, 'http://opencode')
    if (Object.hasOwn(nothing, pathname)) return Response.json(nothing[pathname])
    if (!keptPaths.includes(pathname)) return null
    const kept = answers.safeParse(JSON.parse(await readFile(this.#fileOf(spaceId), 'utf8').catch(() => 'null')))
    const text = kept.data?.[pathname]
    return text === undefined ? null : new Response(text, { headers: { 'content-type': 'application/json' } })
  }
}
