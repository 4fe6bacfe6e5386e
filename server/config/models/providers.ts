/*
 * Serves what the settings need for model providers: the public catalogue, a switch for each
 * provider, the places where its entry stands, saving it from a form, and asking its service for
 * models. An entry may be spread over several files of the user and the project, so most calls
 * first read these documents and pick those that name the provider. Changes are functions from a
 * document's present values to new ones, handed to editDocument. Saving ends with the same switch
 * that the on and off route uses, so a saved provider is also allowed.
 */
import type { ProviderInfo } from '@opencode/client'
import {
  type CustomProvider,
  modelDiscovery,
  type ProviderChange,
  providerActivation,
  providerChange,
  providerId,
  type ProviderSourceAnswer,
} from '../../../src/contract/config'
import { definedOnly } from '../../../src/lib/defined-only'
import { isRecord } from '../../../src/lib/is-record'
import { layOver } from '../../../src/lib/value-patch'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { Room } from '../../services'
import { recordAt, type Values, withValue } from '../editing/differences'
import { type ConfigDocument, documentFor, editDocument, readDocuments } from '../editing/documents'
import { inTurn } from '../editing/text-file'
import { type ConfigTarget, placeFor, readTarget, userPlace } from '../places'
import { answerChange, takeEffect, type Written } from '../take-effect'
import { discoverModels } from './discover-models'
import { ModelCatalog } from './model-catalog'

export const providersRoom: Room = ({ http }, services) => {
  const { environment, openCode, workspace } = services
  // One instance serves both the catalogue route and the discovery of models, so they share the
  // copy in memory and the mark that keeps two refreshes from running at once.
  const catalog = new ModelCatalog(environment.dataDirectory)

  http.get('/api/config/model-catalog', async () => answerJson(await catalog.read()))

  http.put(
    '/api/provider/:id/disabled',
    fileCall(async (context) => {
      const id = providerId.safeParse(context.req.param('id'))
      if (!id.success) throw new HttpFailure(400, 'This is not the id of a provider.')
      const { disabled } = await readBody(context.req.raw, providerActivation)
      const path = await inTurn(() => switchProvider(id.data, disabled))
      await takeEffect(services, { event: 'provider.updated', directory: null, path })
      // The list is read after the change has taken effect, so the answer is what OpenCode reports
      // and not what was just written.
      const providers = await readOpenCodeData<ProviderInfo[]>(openCode, '/api/provider', null)
      return answerJson({ providers: providers.filter(({ activation }) => activation === 'disabled').map(({ id }) => id) })
    }),
  )

  http.get(
    '/api/provider/:id/source',
    fileCall(async (context) => {
      const id = context.req.param('id') ?? ''
      const documents = await readDocuments((await readTarget(context.req.raw, workspace)).places)
      const find = (scope: 'user' | 'project') => {
        const held = documents.find((document) => document.scope === scope && hasProvider(document.config, id))
        return held ? { exists: true, path: held.path, entry: providerIn(held, id) } : { exists: false }
      }
      return answerJson({ sources: { user: find('user'), project: find('project') } } satisfies ProviderSourceAnswer)
    }),
  )

  http.put(
    '/api/provider',
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const change = await readBody(context.req.raw, providerChange)
      return answerChange(services, target, { event: 'provider.updated' }, async () => {
        const written = await saveProvider(target, change)
        // This comes after the save, so an entry that could not be written does not change the
        // policies. The path that is answered stays that of the entry.
        await switchProvider(change.providerID, false)
        return written
      })
    }),
  )

  http.post(
    '/api/provider/discover-models',
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const request = await readBody(context.req.raw, modelDiscovery)
      const { providerID = '' } = request
      const documents = (await readDocuments(target.places)).filter(({ config }) => hasProvider(config, providerID))
      // The entries go on separately, one for each file, because the address, key and headers may
      // stand in another file than the models.
      const entries = documents.map((document) => providerIn(document, providerID))
      return answerJson({ models: await discoverModels(request, entries, catalog) })
    }),
  )
}

/**
 * Looks at own keys, so an id like "constructor" is not found by way of the prototype. An empty
 * entry counts as there.
 */
function hasProvider(config: Values, id: string): boolean {
  return Object.hasOwn(recordAt(config, 'providers'), id)
}

// ---- on and off

type Policy = { action: string; resource: string; effect: string }

/** Of the policies that name a provider the last one decides. Answers the file that says so now. */
async function switchProvider(id: string, disabled: boolean): Promise<string> {
  const path = await documentFor(userPlace(), (config) => Array.isArray(recordAt(config, 'experimental').policies))
  await editDocument(path, (written) => {
    const withoutIt = (policies: Policy[]) => policies.filter(({ action, resource }) => action !== 'provider.use' || resource !== id)
    // Newer releases of OpenCode take policies there, too.
    const newer = written.policies as Policy[] | undefined
    // The newer list is touched only if it names this provider. A word left there could contradict
    // the one written below.
    const isThere = Array.isArray(newer) && withoutIt(newer).length < newer.length
    const config = isThere ? withValue(written, ['policies'], withoutIt(newer)) : written
    const { policies: held } = recordAt(config, 'experimental')
    const policies = (Array.isArray(held) ? held : []) as Policy[]
    const isOfAll = ({ action, resource }: Policy) => action === 'provider.use' && resource === '*'
    const others = withoutIt(policies)
    // Without a word of its own, a provider follows the last policy for "*", and is on if there is
    // none.
    const isDisabled = others.findLast(isOfAll)?.effect === 'deny'
    const word: Policy = { action: 'provider.use', resource: id, effect: disabled ? 'deny' : 'allow' }
    // A word is written only where the rule for "*" gives the wrong result. With "*" denied,
    // switching off needs no entry and switching on adds an "allow"; without such a rule,
    // switching on just removes the former "deny".
    const own = isDisabled === disabled ? [] : [word]
    // Nothing was removed and nothing is to be added, so no empty list of policies comes into the
    // file.
    if (others.length === policies.length && own.length === 0) return config
    // The own word goes to the end, since a later "*" would overrule it.
    return withValue(config, ['experimental', 'policies'], [...others, ...own])
  })
  return path
}

// ---- what the form writes

/** Changes the provider where it stands. Of several files those that count more come first. */
async function saveProvider(target: ConfigTarget, change: ProviderChange): Promise<Written> {
  const { providerID: id, scope, formerScope = scope, isNew, config } = change
  const documents = (await readDocuments(target.places)).filter((document) => hasProvider(document.config, id))
  const held = documents.find((document) => document.scope === scope)
  const path = held?.path ?? (await documentFor(placeFor(target, scope), (present) => 'providers' in present))
  const moved = formerScope === scope ? [] : documents.filter((document) => document.scope === formerScope)
  // These files keep their entry: they are neither the one written to nor ones the provider moves
  // away from.
  const others = documents.filter((document) => document !== held && !moved.includes(document))

  const { env, settings: { apiKey, ...settings } = {}, ...rest } = config
  // Null counts as a change too, so taking a key away also reaches the file that holds it.
  const hasKey = env !== undefined || apiKey !== undefined
  // A key must not come into a file that the project shares while the user has the provider in one of their own.
  const findKeeper = () =>
    others.find((document) => holdsKey(document, id)) ?? others.find((document) => apiKey && document.scope === 'user')
  // If the file to be written has the key already, it stays there. Otherwise a file that holds one
  // comes first, then one of the user's, though that only for a new key. With none of these the
  // key is written with the rest.
  const keeper = hasKey && !(held && holdsKey(held, id)) ? findKeeper() : undefined
  const changed = keeper ? { ...rest, settings } : config

  await editDocument(path, (present) => {
    const own = recordAt(present, 'providers', id)
    // A new provider starts without the headers and models of an entry left under the same id; its
    // other fields stay.
    const { headers: _headers, models: _models, ...kept } = own
    // The files that count more come first, so the order is turned round: of two files A and B, B
    // is laid down first and A over it, and A's values win as they did before the move.
    const entry = moved.toReversed().reduce((below, document) => layOver(below, providerIn(document, id)), isNew ? kept : own)
    const isElsewhere = (model: string) => others.some((document) => Object.hasOwn(recordAt(providerIn(document, id), 'models'), model))
    return withValue(present, ['providers', id], changeProvider(entry, changed, isElsewhere))
  })
  if (keeper) {
    await editDocument(keeper.path, (present) => {
      return withValue(
        present,
        ['providers', id],
        changeProvider(recordAt(present, 'providers', id), { env, settings: { apiKey } }, () => false),
      )
    })
  }
  // The former entries go last. If a write fails before this, the provider stands twice rather
  // than nowhere.
  for (const { path: formerPath } of moved) {
    await editDocument(formerPath, (present) => withValue(present, ['providers', id], undefined))
  }
  // A provider that moves comes to all projects, or leaves them.
  const ofUser = [...moved, ...(keeper ? [keeper] : [])].find((document) => document.scope === 'user')
  // If one of the user's files was changed as well, that one is reported even for a project,
  // because other projects are affected too.
  return scope === 'user' || !ofUser ? { scope, path } : { scope: 'user', path: ofUser.path }
}

function providerIn({ config }: ConfigDocument, id: string): Values {
  return recordAt(config, 'providers', id)
}

function holdsKey(document: ConfigDocument, id: string): boolean {
  const entry = providerIn(document, id)
  return 'env' in entry || 'apiKey' in recordAt(entry, 'settings')
}

function changeProvider(present: Values, change: CustomProvider, isElsewhere: (model: string) => boolean): Values {
  const { env, settings, headers, models, ...fields } = change
  const entry: Record<string, unknown> = { ...present, ...fields }
  if (env !== undefined) {
    // The form shows the first variable.
    const others = Array.isArray(present.env) ? present.env.slice(1) : []
    // From [A, B] a new variable C makes [C, B] and null makes [B]. When nothing remains the field
    // becomes undefined instead of an empty list.
    const variables = env === null ? others : [env, ...others]
    entry.env = variables.length > 0 ? variables : undefined
  }
  // A variable takes the place of a key. The form has all headers, wherever they stood.
  const replaced = { ...(env && { apiKey: null }), ...(headers && { headers: null }) }
  // The nulls come first, so a key given together with a variable still wins. Undefined settings
  // are left out and change nothing.
  entry.settings = layOver(recordAt(present, 'settings'), { ...replaced, ...definedOnly(settings ?? {}) })
  // Headers may stand under settings or in the entry itself. Both are gathered here, the entry's
  // own winning, and from now on they stand in the entry.
  if (headers) entry.headers = layOver({ ...recordAt(present, 'settings', 'headers'), ...recordAt(present, 'headers') }, headers)
  if (models) entry.models = changeModels(recordAt(present, 'models'), models, isElsewhere)
  // An empty record is dropped if the field was not there before, so saving a form adds no bare
  // "settings" to the file.
  return Object.fromEntries(Object.entries(entry).filter(([field, value]) => !isEmptyRecord(value) || field in present))
}

const isEmptyRecord = (value: unknown) => isRecord(value) && Object.keys(value).length === 0

function changeModels(present: Values, changes: NonNullable<CustomProvider['models']>, isElsewhere: (model: string) => boolean): Values {
  // A model is gone under its old key when it is deleted (null) or renamed (formerKey).
  const gone = Object.entries(changes).flatMap(([key, change]) => (change === null ? [key] : (change.formerKey ?? [])))
  // One that stands elsewhere would come back.
  const removed = gone.map((key) => [key, !Object.hasOwn(present, key) || isElsewhere(key) ? { disabled: true } : undefined])
  const written = Object.entries(changes).flatMap(([key, change]) => {
    if (change === null) return []
    // A renamed model takes its fields from the entry under its old key. With { b: { formerKey:
    // 'a' } }, b begins as a copy of a. The undefined below lifts a former "disabled".
    const { formerKey = key, ...fields } = change
    return [[key, { ...layOver(recordAt(present, formerKey), fields), disabled: undefined }]]
  })
  // What is written comes after what is removed, and both are read from the untouched present
  // values. So two models can swap their keys: both are removed, then both are written again.
  return { ...present, ...Object.fromEntries([...removed, ...written]) }
}
