/*
 * Tells which project folder sets web search itself, and writes two values, web search and
 * warming, to the user's own document. Both writes go through `set`, which picks the document,
 * edits it and runs an optional follow-up in one turn, then lets the change take effect. While
 * warming is off, the user's record for it waits in own-warming.json, and switching on puts it
 * back.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { warmingChoice, webSearchChoice } from '../../src/contract/config'
import { isRecord } from '../../src/lib/is-record'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'
import { documentFor, editDocument, readDocuments } from './editing/documents'
import { inTurn } from './editing/text-file'
import { readTarget, userPlace } from './places'
import { type ConfigChange, takeEffect } from './take-effect'

/** Single values in the user's configuration: web search and the warming of sessions. */
export const openCodeSwitchesRoom: Room = ({ http }, services) => {
  /** The user's own times and prompt, while warming is switched off. */
  const openOwnWarming = openWhenAsked(() => {
    const path = join(services.environment.dataDirectory, 'own-warming.json')
    return JsonFile.open<Record<string, unknown> | null>(path, null, z.record(z.string(), z.unknown()).nullable().parse)
  })

  http.get(
    '/api/config/websearch',
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, services.workspace)
      const projects = places.filter(({ scope }) => scope === 'project')
      // Places run from the folder at work up to the project's root, so the nearest one that sets
      // the key is named. A value of false counts as set.
      for (const place of projects) {
        const isSet = (await readDocuments([place])).some(({ config }) => config.websearch !== undefined)
        if (isSet) return answerJson({ projectPath: place.root })
      }
      return answerJson({ projectPath: null })
    }),
  )

  http.put(
    '/api/config/websearch',
    fileCall(async (context) => {
      const { selection } = await readBody(context.req.raw, webSearchChoice)
      const value = selection === null ? undefined : selection === false ? false : { provider: selection }
      await set('websearch', () => value, 'websearch.updated')
      return new Response(null, { status: 204 })
    }),
  )

  http.put(
    '/api/config/warming',
    fileCall(async (context) => {
      const { enabled } = await readBody(context.req.raw, warmingChoice)
      const own = await openOwnWarming()
      let held: Record<string, unknown> | null
      const choose = (present: unknown) => {
        // Switching off { prompt: 'x' } holds that record and writes false; switching on finds
        // false and takes the stored record instead. Switching off twice loses nothing: the second
        // time, the stored record is held again.
        held = present ? (isRecord(present) ? present : null) : own.value
        return enabled && (held ?? true)
      }
      // `held` is filled by `choose` during the edit, so the store may change only after it.
      await set('warming', choose, 'config.updated', () => own.change(() => (enabled ? null : held)))
      return answerJson({ enabled })
    }),
  )

  /** `keep`: before the next change has its turn. */
  async function set(
    key: string,
    choose: (present: unknown) => unknown,
    event: ConfigChange['event'],
    keep?: () => Promise<unknown>,
  ): Promise<void> {
    const path = await inTurn(async () => {
      const document = await documentFor(userPlace(), (config) => key in config)
      await editDocument(document, (config) => ({ ...config, [key]: choose(config[key]) }))
      await keep?.()
      return document
    })
    await takeEffect(services, { event, directory: null, path })
  }
}
