/*
 * Keeps the user's prompt texts by id in one JSON file and serves them over HTTP. Every route goes
 * through `answer`, which opens the file, applies a change if there is one, and sends back all
 * overrides as they then stand.
 */
import { join } from 'node:path'
import { magicPrompt, type MagicPromptsAnswer } from '../../src/contract/config'
import { isRecord } from '../../src/lib/is-record'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'
import { checkName } from './names'

type Overrides = MagicPromptsAnswer['overrides']

/** The user's own texts in place of the application's built-in prompts. */
export const magicPromptsRoom: Room = ({ http }, { environment }) => {
  const path = join(environment.dataDirectory, 'magic-prompts.json')
  const openFile = openWhenAsked(() => JsonFile.open<Overrides>(path, {}, readOverrides))

  const answer = async (change?: (overrides: Overrides) => Overrides) => {
    const file = await openFile()
    if (change) await file.change(change)
    return answerJson({ version: 1, overrides: file.value } satisfies MagicPromptsAnswer)
  }

  http.get('/api/magic-prompts', () => answer())
  // Without an id all overrides go at once.
  http.delete('/api/magic-prompts', () => answer(() => ({})))

  http.put('/api/magic-prompts/:id', async (context) => {
    const id = checkName(context.req.param('id'))
    const { text } = await readBody(context.req.raw, magicPrompt)
    return answer((overrides) => ({ ...overrides, [id]: text }))
  })
  http.delete('/api/magic-prompts/:id', (context) =>
    answer((overrides) => {
      // An id that has no override changes nothing and gets the same answer as one that had.
      return Object.fromEntries(Object.entries(overrides).filter(([id]) => id !== context.req.param('id')))
    }),
  )
}

/**
 * Entries that are no text are dropped one by one: { a: "x", b: 3 } is read as { a: "x" }. Only a
 * file that holds no object at all is an error.
 */
function readOverrides(raw: unknown): Overrides {
  if (!isRecord(raw)) throw new Error('The prompts are not an object.')
  return Object.fromEntries(Object.entries(raw).filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
}
