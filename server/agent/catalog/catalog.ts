/*
 * Builds the part of the agent that answers from configuration: agents, models, commands, skills
 * and shells. Answers are read anew for the folder in question, by locating it first and then
 * passing the location to a reader. The routes share one watcher and one set of shells with the
 * methods returned here. Each GET under `/api/` also sets the watcher on its folder, so that later
 * changes are told.
 */
import type { CreateCatalog } from '../kernel'
import { removeOldOutput } from '../tools/output-limit'
import { shellsOf } from '../tools/shells'
import { defaultAgentName, readAgents } from './agents'
import { expandCommand } from './commands'
import { ConfigWatcher } from './config-watcher'
import { integrationsOf } from './integrations'
import { readModels } from './models'
import { choiceRoutes } from './routes/choice-routes'
import { fileRoutes } from './routes/file-routes'
import { integrationRoutes } from './routes/integration-routes'
import { mcpRoutes } from './routes/mcp-routes'
import { pluginRoutes } from './routes/plugin-routes'
import { shellRoutes } from './routes/shell-routes'
import { vcsRoutes } from './routes/vcs-routes'
import { webSearchRoutes } from './routes/web-search-routes'
import { installOwnSkill, readSkills } from './skills'

const groups = [choiceRoutes, pluginRoutes, integrationRoutes, mcpRoutes, fileRoutes, shellRoutes, vcsRoutes, webSearchRoutes]

export const createCatalog: CreateCatalog = (kernel) => {
  const watcher = new ConfigWatcher(kernel)
  const shells = shellsOf(kernel)
  // Starts at once without holding up the creation; a failure is swallowed, so `skill` can wait
  // for this without being refused.
  const prepared = Promise.all([installOwnSkill(kernel.dataDirectory), removeOldOutput(kernel)]).catch(() => {})

  return {
    enterRoutes(routes) {
      routes.use('/api/*', async (context, next) => {
        // Taken before the answer is made, so that a change written while the lists are being read
        // still counts as new.
        const begin = Date.now()
        await next()
        // Whoever asks about a folder wants to hear of its changes.
        if (context.req.method !== 'GET') return
        // Not awaited: the answer does not wait for the watcher, and a folder that cannot be
        // located costs only the events.
        void kernel
          .locationOf(context.req.raw)
          .then(({ directory }) => watcher.watch(directory, begin))
          .catch(() => {})
      })
      // Must come after the `use` above, since Hono runs handlers in the order in which they were
      // entered.
      for (const enter of groups) enter(routes, kernel)
    },
    agents: async (directory) => readAgents(await kernel.locate(directory)),
    defaultAgent: async (directory) => defaultAgentName(await kernel.locate(directory)),
    async defaultModel(directory) {
      const models = await readModels(await kernel.locate(directory), await integrationsOf(kernel).connected())
      const { providerID, id } = models.default ?? { providerID: 'demonstration', id: 'steady' }
      return { providerID, id, ...(models.defaultVariant ? { variant: models.defaultVariant } : {}) }
    },
    providerComplaint: (providerID) => integrationsOf(kernel).complaintOf(providerID),
    expandCommand: async (directory, name, args) => expandCommand(await kernel.locate(directory), name, args),
    async skill(directory, id) {
      // The agent's own skill may still be on its way to the disk just after the start.
      await prepared
      const skills = await readSkills(await kernel.locate(directory), kernel.dataDirectory)
      return skills.find((skill) => skill.id === id) ?? null
    },
    async startShell({ command, directory, environment, metadata }) {
      const info = shells.start({ command, directory, environment, metadata })
      // `info` is there at once, while `ended` is a promise that the caller can wait for.
      return { info, ended: shells.ended(info.id).then(({ record, output }) => ({ info: record, output })) }
    },
    async close() {
      shells.close()
      await watcher.close()
    },
  }
}
