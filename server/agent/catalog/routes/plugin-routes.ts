import { isAbsolute } from 'node:path'
import type { PluginInfo } from '@opencode-ai/client'
import { z } from 'zod'
import { ApiError } from '../../http/errors'
import { readInput } from '../../http/input'
import type { AgentLocation, RouteGroup } from '../../kernel'
import { located } from '../answers'
import { readConfigDocuments } from '../config-documents'

/** The only package that works here: it shows how an update goes, and does nothing else. */
const scriptedPackage = 'demonstration-plugin'
const versions = { old: '1.0.0', new: '1.1.0' }

const noPlugins = 'The demonstration agent does not run plugins. Connect OpenCode to use them.'

export const pluginRoutes: RouteGroup = (routes, kernel) => {
  let isChecked = false
  let version = versions.old

  const list = async (location: AgentLocation): Promise<PluginInfo[]> => {
    const targets = (await readConfigDocuments(location)).flatMap((document) => document.plugins ?? [])
    return [{ id: 'morvalen.scripts', source: { type: 'builtin' }, status: 'active', tui: false }, ...targets.map(describe)]
  }

  const describe = (target: string): PluginInfo => {
    if (target === scriptedPackage) {
      const source = { type: 'package' as const, package: target, version, outdated: isChecked && version !== versions.new }
      return { id: target, source, status: 'active', tui: false }
    }
    const isPath = /^(\.{0,2}\/|~\/|file:)/.test(target) || isAbsolute(target)
    const source: PluginInfo['source'] = isPath ? { type: 'local', path: target } : { type: 'package', package: target }
    return { source, status: 'failed', error: noPlugins, tui: false }
  }

  routes.get('/api/plugin', located(kernel, list))

  routes.post('/api/plugin/check', located(kernel, (location) => {
    isChecked = true
    return list(location)
  }))

  routes.post('/api/plugin/update', located(kernel, async (location, context) => {
    const { targets } = await readInput(context, z.object({ targets: z.array(z.string()) }))
    if (targets.some((target) => target !== scriptedPackage)) throw new ApiError('InvalidRequestError', noPlugins, { field: 'targets' })
    if (targets.length > 0) version = versions.new
    kernel.publish('plugin.updated', {}, { directory: location.directory })
    return list(location)
  }))
}
