import { isAbsolute } from 'node:path'
import type { PluginInfo } from '@opencode/client'
import { z } from 'zod'
import { ApiError } from '../../http/errors'
import { readInput } from '../../http/input'
import type { AgentLocation, RouteGroup } from '../../kernel'
import { done, located } from '../answers'
import { readConfigDocuments } from '../config-documents'

/** The only package that works here: it shows how an update goes, and does nothing else. */
const scriptedPackage = 'demonstration-plugin'
const versions = { old: '1.0.0', new: '1.1.0' }

const active = { status: 'active' as const }
const noPlugins = 'The demonstration agent does not run plugins. Connect OpenCode to use them.'

export const pluginRoutes: RouteGroup = (routes, kernel) => {
  let isChecked = false
  let version = versions.old

  const list = async (location: AgentLocation): Promise<PluginInfo[]> => {
    const targets = (await readConfigDocuments(location)).flatMap((document) => document.plugins ?? [])
    return [{ id: 'morvalen.scripts', source: { type: 'builtin' }, features: { server: true }, state: active }, ...targets.map(describe)]
  }

  const describe = (target: string): PluginInfo => {
    if (target === scriptedPackage) {
      const isOutdated = isChecked && version !== versions.new
      const source = { type: 'package' as const, target, version, ...(isOutdated && { outdated: true as const }) }
      return { id: target, source, features: { server: true }, state: active }
    }
    const isPath = /^(\.{0,2}\/|~\/|file:)/.test(target) || isAbsolute(target)
    const source: PluginInfo['source'] = isPath ? { type: 'local', path: target } : { type: 'package', target }
    return { source, features: {}, state: { status: 'failed', error: noPlugins } }
  }

  routes.get('/api/plugin', located(kernel, list))

  routes.post(
    '/api/plugin/check',
    located(kernel, async (location, context) => {
      const { target = scriptedPackage } = await readInput(context, z.object({ target: z.string().optional() }))
      isChecked ||= target === scriptedPackage
      return list(location)
    }),
  )

  routes.post(
    '/api/plugin/update',
    done(kernel, async (location, context) => {
      const { targets } = await readInput(context, z.object({ targets: z.array(z.string()) }))
      if (targets.some((target) => target !== scriptedPackage)) throw new ApiError('InvalidRequestError', noPlugins, { field: 'targets' })
      if (targets.length > 0) version = versions.new
      kernel.publish('plugin.updated', {}, { directory: location.directory })
    }),
  )
}
