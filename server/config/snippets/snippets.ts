import type { Context } from 'hono'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { newSnippet, type SnippetAnswer, snippetExpansion, snippetPatch } from '../../../src/contract/config'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'
import { listFiles, toChanges } from '../definitions/definitions'
import { changeDefinition, parseDefinition } from '../editing/definition-text'
import type { Values } from '../editing/differences'
import { editText, inTurn, readText } from '../editing/text-file'
import { checkName, itemPath } from '../names'
import { type ConfigPlace, findTarget, placeFor, readTarget } from '../places'
import { expandSnippets } from './expand-snippets'

/** Texts that the user reuses in prompts, one Markdown file each. They lie beside OpenCode's files, which does not read them. */
export const snippetsRoom: Room = ({ http }, { workspace }) => {
  const path = '/api/config/snippets'
  const done = () => new Response(null, { status: 204 })

  http.get(
    path,
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      return answerJson(await listSnippets(places))
    }),
  )

  http.post(
    `${path}/:name`,
    fileCall(async (context) => {
      const name = readName(context)
      // A snippet may have the name of this call, too: what is sent tells them apart.
      const request = await readBody(context.req.raw, name === 'expand' ? snippetExpansion.or(newSnippet) : newSnippet)
      const target = await readTarget(context.req.raw, workspace, 'text' in request)
      if ('text' in request) return answerJson({ text: expandSnippets(request.text, await listSnippets(target.places)) })
      const { content: text, scope, ...fields } = request
      const place = placeFor(target, scope === 'project' ? 'project' : 'user')
      await inTurn(async () => {
        const file = await pathOf(place, name)
        await editText(file, (content) => {
          if (content !== null) throw new HttpFailure(409, `There is a snippet "${name}" already.`, { code: 'name-taken', name })
          return changeDefinition(file, null, { fields: toChanges(fields), text })
        })
      })
      return done()
    }),
  )

  http.patch(
    `${path}/:name`,
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      const { content: text, ...fields } = await readBody(context.req.raw, snippetPatch)
      await inTurn(async () => {
        const { filePath } = await findSnippet(places, context)
        await editText(filePath, (content) => changeDefinition(filePath, content, { fields: toChanges(fields), text }))
      })
      return done()
    }),
  )

  http.delete(
    `${path}/:name`,
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      await inTurn(async () => rm((await findSnippet(places, context)).filePath))
      return done()
    }),
  )
}

/** Puts the snippets that hold in a folder in the place of their names. */
export async function expandSnippetsOf(directory: string, text: string): Promise<string> {
  return expandSnippets(text, await listSnippets((await findTarget(directory)).places))
}

function readName(context: Context): string {
  const name = checkName(context.req.param('name') ?? '')
  if (!/^[\p{L}\p{N}_-]+$/u.test(name))
    throw new HttpFailure(400, 'The name of a snippet has only letters, digits, "_" and "-".', { code: 'name-letters' })
  return name
}

function folderOf({ folder }: ConfigPlace): string {
  return join(folder, 'snippets')
}

function pathOf(place: ConfigPlace, name: string): Promise<string> {
  return itemPath({ scope: place.scope, folder: folderOf(place) }, `${name}.md`)
}

/** The project's come first. Files that cannot be read are left out. */
async function listSnippets(places: readonly ConfigPlace[]): Promise<SnippetAnswer[]> {
  const found = await Promise.all(
    places.map(async (place) => {
      const names = (await listFiles(folderOf(place))).filter((file) => /^[^/]+\.md$/.test(file))
      return Promise.all(names.map((file) => readSnippet(place, file.slice(0, -3)).catch(() => null)))
    }),
  )
  return found.flat().flatMap((snippet) => snippet ?? [])
}

async function readSnippet(place: ConfigPlace, name: string): Promise<SnippetAnswer | null> {
  const filePath = await pathOf(place, name)
  const content = await readText(filePath)
  if (content === null) return null
  const { fields, text } = parseDefinition(filePath, content)
  const scope = place.scope === 'project' ? 'project' : 'global'
  return { name, content: text, aliases: readAliases(fields), ...readDescription(fields), scope, source: scope, filePath }
}

function readAliases({ aliases }: Values): string[] {
  return Array.isArray(aliases) ? aliases.map(String) : []
}

function readDescription({ description }: Values): { description?: string } {
  return typeof description === 'string' ? { description } : {}
}

/** A file with an error is found, too: its own words say what is wrong. */
async function findSnippet(places: readonly ConfigPlace[], context: Context): Promise<SnippetAnswer> {
  const name = readName(context)
  const { scope } = context.req.query()
  for (const place of places) {
    const snippet = await readSnippet(place, name)
    if (snippet && (!scope || snippet.scope === scope)) return snippet
  }
  throw new HttpFailure(404, `There is no snippet "${name}".`, { code: 'gone' })
}
