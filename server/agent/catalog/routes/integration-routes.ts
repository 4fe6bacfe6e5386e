import { z } from 'zod'
import { ApiError } from '../../http/errors'
import { pathPart, readInput } from '../../http/input'
import type { RouteGroup } from '../../kernel'
import { done, located } from '../answers'
import { integrationsOf } from '../integrations'

const answer = z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.array(z.string())])).optional()
const label = z.string().optional()
const keyInput = z.object({ key: z.string(), answer, label })
const methodInput = z.object({ methodID: z.string(), answer, label })

export const integrationRoutes: RouteGroup = (routes, kernel) => {
  const integrations = integrationsOf(kernel)
  const one = '/api/integration/:id'

  routes.get(
    '/api/integration',
    located(kernel, (location) => integrations.list(location)),
  )
  routes.get(
    one,
    located(kernel, async (location, context) => {
      const integrationID = pathPart(context, 'id')
      const integration = (await integrations.list(location)).find(({ id }) => id === integrationID)
      if (!integration) throw new ApiError('IntegrationNotFoundError', `There is no integration ${integrationID}.`, { integrationID })
      return integration
    }),
  )

  routes.post(
    `${one}/connect/key`,
    done(kernel, async (location, context) =>
      integrations.connectWithKey(location, pathPart(context, 'id'), await readInput(context, keyInput)),
    ),
  )
  routes.post(
    `${one}/connect/external`,
    done(kernel, async (location, context) => {
      const input = await readInput(context, methodInput)
      await integrations.connectExternally(location, pathPart(context, 'id'), input.methodID, input.answer)
    }),
  )

  routes.post(
    `${one}/connect/oauth`,
    located(kernel, async (location, context) => {
      const input = await readInput(context, methodInput)
      return integrations.beginSignIn(location, pathPart(context, 'id'), input.methodID, input.label)
    }),
  )
  routes.post(
    `${one}/connect/oauth/:attempt/complete`,
    done(kernel, async (_, context) =>
      integrations.enterCode(pathPart(context, 'attempt'), (await readInput(context, z.object({ code: z.string().optional() }))).code),
    ),
  )

  routes.post(
    `${one}/connect/command`,
    located(kernel, async (location, context) => {
      const input = await readInput(context, methodInput)
      return integrations.beginCommand(location, pathPart(context, 'id'), input.methodID, input.label)
    }),
  )

  for (const kind of ['oauth', 'command']) {
    routes.get(
      `${one}/connect/${kind}/:attempt`,
      located(kernel, (_, context) => integrations.status(pathPart(context, 'attempt'))),
    )
    routes.delete(
      `${one}/connect/${kind}/:attempt`,
      done(kernel, (_, context) => integrations.cancel(pathPart(context, 'attempt'))),
    )
  }

  routes.patch(
    '/api/credential/:id',
    done(kernel, async (_, context) =>
      integrations.rename(pathPart(context, 'id'), (await readInput(context, z.object({ label: z.string().min(1) }))).label),
    ),
  )
  routes.post(
    '/api/credential/:id/activate',
    done(kernel, (_, context) => integrations.activate(pathPart(context, 'id'))),
  )
  routes.delete(
    '/api/credential/:id',
    done(kernel, (_, context) => integrations.remove(pathPart(context, 'id'))),
  )
}
