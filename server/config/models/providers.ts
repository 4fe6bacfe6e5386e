import type { ProviderInfo } from '@opencode/client'
import {
  type CustomProvider,
  modelDiscovery,
  providerActivation,
  providerChange,
  providerId,
  type ProviderSourceAnswer,
} from '../../../src/contract/config'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { Room } from '../../services'
import { recordAt, type Values, withValue } from '../editing/differences'
import { documentFor, editDocument, readDocuments } from '../editing/documents'
import { inTurn } from '../editing/text-file'
import { type ConfigPlace, placeFor, readTarget, userPlace } from '../places'
import { answerChange, takeEffect } from '../take-effect'
import { discoverModels } from './discover-models'
import { ModelCatalog } from './model-catalog'

export const providersRoom: Room = ({ http }, services) => {
  const { environment, openCode, workspace } = services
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
        const path = documents.find((document) => document.scope === scope && hasProvider(document.config, id))?.path
        return { exists: path !== undefined, path }
      }
      return answerJson({ sources: { user: find('user'), project: find('project') } } satisfies ProviderSourceAnswer)
    }),
  )

  http.put(
    '/api/provider',
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { providerID, scope, formerScope = scope, config: provider } = await readBody(context.req.raw, providerChange)
      return answerChange(services, target, { event: 'provider.updated' }, async () => {
        const path = await documentFor(placeFor(target, scope), (config) => hasProvider(config, providerID))
        const formerPath = formerScope === scope ? null : await moveProvider(providerID, placeFor(target, formerScope), path)
        await editDocument(path, (config) => {
          return withValue(config, ['providers', providerID], writeProvider(provider, recordAt(config, 'providers', providerID)))
        })
        await switchProvider(providerID, false)
        // A provider that moves comes to all projects, or leaves them.
        return formerPath === null ? { scope, path } : { scope: 'user', path: scope === 'user' ? path : formerPath }
      })
    }),
  )

  http.post(
    '/api/provider/discover-models',
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const request = await readBody(context.req.raw, modelDiscovery)
      const { providerID = '' } = request
      const document = (await readDocuments(target.places)).find(({ config }) => hasProvider(config, providerID))
      const stored = recordAt(document?.config ?? {}, 'providers', providerID)
      return answerJson({ models: await discoverModels(request, stored, catalog) })
    }),
  )
}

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
    const isThere = Array.isArray(newer) && withoutIt(newer).length < newer.length
    const config = isThere ? withValue(written, ['policies'], withoutIt(newer)) : written
    const { policies: held } = recordAt(config, 'experimental')
    const policies = (Array.isArray(held) ? held : []) as Policy[]
    const isOfAll = ({ action, resource }: Policy) => action === 'provider.use' && resource === '*'
    const others = withoutIt(policies)
    const isDisabled = others.findLast(isOfAll)?.effect === 'deny'
    const word: Policy = { action: 'provider.use', resource: id, effect: disabled ? 'deny' : 'allow' }
    const own = isDisabled === disabled ? [] : [word]
    if (others.length === policies.length && own.length === 0) return config
    return withValue(config, ['experimental', 'policies'], [...others, ...own])
  })
  return path
}

// ---- what the form writes

/** Answers the file that held it. Null: none did, as for a provider that OpenCode comes with. */
async function moveProvider(id: string, from: ConfigPlace, path: string): Promise<string | null> {
  const held = (await readDocuments([from])).find(({ config }) => hasProvider(config, id))
  if (!held) return null
  await editDocument(path, (config) => withValue(config, ['providers', id], recordAt(held.config, 'providers', id)))
  await editDocument(held.path, (config) => withValue(config, ['providers', id], undefined))
  return held.path
}

/** What the form cannot show stays, such as `body` and prices; models that it does not send go. */
function writeProvider({ settings, headers, env, models, ...provider }: CustomProvider, present: Values): Values {
  const presentModels = recordAt(present, 'models')
  // The form has all headers, wherever they stood.
  const { headers: _headers, apiKey, ...presentSettings } = recordAt(present, 'settings')
  return {
    ...present,
    ...provider,
    env,
    headers: headers && Object.keys(headers).length > 0 ? headers : undefined,
    // A variable takes the place of a key.
    settings: { ...presentSettings, ...(!env && { apiKey }), ...settings },
    models: Object.fromEntries(Object.entries(models).map(([id, model]) => [id, writeModel(model, recordAt(presentModels, id))])),
  }
}

function writeModel({ limit, variants, capabilities, ...model }: CustomProvider['models'][string], present: Values): Values {
  const { context: _context, output: _output, ...otherLimits } = recordAt(present, 'limit')
  const limits = { ...otherLimits, ...limit }
  return {
    ...present,
    ...model,
    limit: Object.keys(limits).length > 0 ? limits : undefined,
    capabilities: capabilities && { ...recordAt(present, 'capabilities'), ...capabilities },
    variants: variants?.length ? variants : undefined,
  }
}
