/*
 * Lists, adds, changes and removes the MCP servers that stand under `mcp.servers` in the
 * configuration documents. Changes go through `write`, which finds the document that holds the
 * name now and hands it to the route's own step; that step edits a document and returns where it
 * wrote, for `answerChange`. Reading is lenient with what people wrote by hand, while `toServer`
 * builds what is saved from the form's record and keeps the fields that no form knows.
 */
import type { Context } from 'hono'
import { type McpListAnswer, type McpRecord, mcpRecord } from '../../src/contract/config'
import { isRecord } from '../../src/lib/is-record'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { recordAt, type Values, withValue } from './editing/differences'
import { type ConfigDocument, documentFor, editDocument, readDocuments } from './editing/documents'
import { readWellFormed } from './editing/well-formed'
import { checkName } from './names'
import { type ConfigTarget, placeFor, readTarget } from './places'
import { readPolicies } from './policies'
import { answerChange, type Written } from './take-effect'

const place = ['mcp', 'servers']

/** The answers hold whatever the user wrote, keys too: the form edits them. Nothing of it is ever logged. */
export const mcpServersRoom: Room = ({ http }, services) => {
  const { workspace } = services
  const path = '/api/config/mcp/:name'

  http.get(
    '/api/config/mcp',
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      return answerJson(listServers(await readDocuments(places)))
    }),
  )

  http.post(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const record = await readBody(context.req.raw, mcpRecord)
      return write(target, context, async (name, held) => {
        // Looks in all documents of the target; `save` looks once more in the one it writes to.
        if (held) throw nameTaken(name)
        return save(target, name, record, {})
      })
    }),
  )

  http.patch(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const record = await readBody(context.req.raw, mcpRecord)
      return write(target, context, async (name, held) => {
        if (!held) throw unknownServer(name)
        const server = recordAt(held.config, ...place, name)
        // A change of scope moves the server to another document. It is saved there first and
        // removed here afterwards: if saving fails, for example because the name is taken there,
        // the old entry is still whole. The present fields go along, so those that no form knows
        // survive the move.
        if (held.scope !== record.scope) {
          const moved = await save(target, name, record, server)
          await editDocument(held.path, (config) => withValue(config, [...place, name], undefined))
          return moved
        }
        // The present fields are taken from the `config` that the edit is given, not from `held`,
        // which was read earlier and may be out of date.
        await editDocument(held.path, (config) => {
          return withValue(config, [...place, name], toServer(record, recordAt(config, ...place, name)))
        })
        return held
      })
    }),
  )

  http.delete(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      // The server that was seen: a project may have got one of the same name meanwhile.
      const { scope } = context.req.query()
      return write({ ...target, places: target.places.filter((place) => !scope || place.scope === scope) }, context, async (name, held) => {
        if (!held) throw unknownServer(name)
        // Only this one document loses the server. If another one has the same name, that server
        // counts from now on.
        await editDocument(held.path, (config) => withValue(config, [...place, name], undefined))
        return held
      })
    }),
  )

  type Change = (name: string, held?: ConfigDocument) => Promise<Written>

  async function write(target: ConfigTarget, context: Context, change: Change): Promise<Response> {
    const name = checkName(context.req.param('name') ?? '')
    // The documents are read inside the step that `answerChange` runs, not before it, so that
    // `held` is as fresh as it can be. The first document with the name is taken, the same one
    // whose server the list shows.
    return answerChange(services, target, { event: 'mcp.status.changed', data: { server: name } }, async () => {
      const documents = await readDocuments(target.places)
      return change(
        name,
        documents.find(({ config }) => Object.hasOwn(recordAt(config, ...place), name)),
      )
    })
  }
}

function nameTaken(name: string): HttpFailure {
  return new HttpFailure(409, `There is an MCP server "${name}" already.`, { code: 'name-taken', name })
}

function unknownServer(name: string): HttpFailure {
  return new HttpFailure(404, `There is no MCP server "${name}" in the configuration.`, { code: 'gone' })
}

/** Of servers with one name the first counts. */
function listServers(documents: ConfigDocument[]): McpListAnswer {
  const servers = new Map<string, McpListAnswer[number]>()
  const isForbidden = readPolicies(documents, 'mcp.use')
  // Backwards, so that an earlier document overwrites a later one: with "a" in both the first and
  // the second, the second is set and then replaced by the first.
  for (const { scope, config } of documents.toReversed()) {
    for (const [name, server] of Object.entries(recordAt(config, ...place))) {
      if (isRecord(server)) servers.set(name, { ...readServer(server), name, scope, ...(isForbidden(name) && { isForbidden: true }) })
    }
  }
  return [...servers.values()]
}

/** Also as other tools write it: a command as one text, numbers among the variables, no type. */
function readServer(server: Values): Omit<McpRecord, 'scope'> {
  // Only a guess for servers without a usable type: a well-formed `type` in the file replaces it
  // below.
  const type = 'url' in server && !('command' in server) ? 'remote' : 'local'
  // "npx" becomes ["npx"], and ["npx", 3] becomes ["npx", "3"]. Without a command the list is
  // empty.
  const command = [server.command]
    .flat()
    .filter((word) => word !== undefined && word !== null)
    .map(String)
  const isPlain = ([, value]: [string, unknown]) => ['string', 'number', 'boolean'].includes(typeof value)
  const toTexts = (values: Values) =>
    Object.fromEntries(
      Object.entries(values)
        .filter(isPlain)
        .map(([key, value]) => [key, String(value)]),
    )
  const texts = { environment: toTexts(recordAt(server, 'environment')), headers: toTexts(recordAt(server, 'headers')) }
  // Only fields that the file has are replaced by their converted form. Otherwise a server without
  // headers would seem to have an empty record of them.
  const written = Object.entries({ command, ...texts }).filter(([field]) => field in server)
  return { type, ...readWellFormed(mcpRecord.omit({ scope: true }), { ...server, ...Object.fromEntries(written) }) }
}

async function save(target: ConfigTarget, name: string, record: McpRecord, present: Values): Promise<Written> {
  const path = await documentFor(placeFor(target, record.scope), (config) => 'mcp' in config)
  // The check stands within the edit, so it sees the very content that is about to be changed; a
  // throw here leaves the document unwritten.
  await editDocument(path, (config) => {
    // A server of the user's own may stand behind the project's.
    if (Object.hasOwn(recordAt(config, ...place), name)) throw nameTaken(name)
    return withValue(config, [...place, name], toServer(record, present))
  })
  return { scope: record.scope, path }
}

const ofOtherType: Record<McpRecord['type'], Partial<Record<keyof McpRecord, undefined>>> = {
  local: { url: undefined, headers: undefined, oauth: undefined },
  remote: { command: undefined, environment: undefined },
}

/** What is written: the whole record, and whatever stands there that no form knows. */
function toServer({ scope: _scope, ...record }: McpRecord, present: Values): Values {
  // These checks run before anything is returned to the edit, so an incomplete server never gets
  // into a file.
  if (record.type === 'local' && !record.command?.length) throw new HttpFailure(400, 'The command of the server is missing.')
  if (record.type === 'remote' && !record.url) throw new HttpFailure(400, 'The address of the server is missing.')
  // No form shows how long a remote server may take to start.
  const { startup } = record.type === 'remote' && present.type === 'remote' ? recordAt(present, 'timeout') : {}
  const timeout = startup === undefined ? record.timeout : { ...record.timeout, startup }
  // The fields of the other type come last and win: a server that turns from local to remote loses
  // its `command` and `environment` even if the record still carries them.
  const sent = Object.entries({ ...record, timeout, ...ofOtherType[record.type] })
  const fields = sent.map(([field, value]) => {
    // A default is left out unless the file already says something there. `disabled: false` is not
    // written for a new server, but it does replace a written `disabled: true`. An empty `oauth`
    // over a written false takes the field away, which turns it on again.
    const isUnsaid = !(field in present) || (field === 'oauth' && present.oauth === false)
    const isNone = value === null || (isUnsaid && saysNothing(field, value))
    return [field, isNone ? undefined : value]
  })
  const known = Object.keys(mcpRecord.shape).map((field) => [field, undefined])
  // Later entries win. What is present comes first, then every field a form knows is emptied, then
  // the sent ones are filled in. A known field that the record lacks is thus removed, and an
  // unknown one stays.
  return { ...present, ...Object.fromEntries([...known, ...fields]) }
}

/** With "oauth" nothing means on, as an empty record does, and false means off. */
function saysNothing(field: string, value: unknown): boolean {
  if (field === 'disabled') return value === false
  return ['environment', 'headers', 'oauth'].includes(field) && isRecord(value) && Object.keys(value).length === 0
}
