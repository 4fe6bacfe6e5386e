/*
 * Calls the catalogue side of the client: configured choices, integrations, MCP servers and
 * shells. Each group gets the client and a project directory, and most answers are dropped,
 * because a group fails simply by a call that rejects. Ids from one answer feed the next calls, so
 * the order inside a group matters. `choices` also makes the `configured` folder that `mcp` names
 * later.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Mcp } from '@opencode/schema/mcp'
import { signInCode } from '../catalog/scripted-integrations'
import type { StrictPlans } from './strict-client'

/**
 * The names refer to each other: `mill/coarse#fine` is the variant `fine` of the model `coarse`
 * under the provider `mill`, all defined below, and the command `grind` names the agent `miller`.
 * Rename them together. Many optional fields are filled so that the strict client gets to see them
 * in the answers.
 */
const configuration = {
  model: 'mill/coarse#fine',
  permissions: [{ action: 'webfetch', resource: '*', effect: 'ask' }],
  agents: {
    miller: {
      mode: 'subagent',
      description: 'Grinds',
      model: 'mill/coarse',
      steps: 5,
      color: '#aa8844',
      request: { body: { temperature: 0.2 } },
    },
  },
  commands: { grind: { template: 'Grind $1', agent: 'miller', model: { providerID: 'mill', model: 'coarse', variant: 'fine' } } },
  plugins: ['some-plugin@1.0.0', './local-plugin.ts', 'demonstration-plugin'],
  mcp: {
    servers: {
      remote: { type: 'remote', url: 'https://example.com/mcp', oauth: false },
      off: { type: 'local', command: ['x'], disabled: true },
    },
  },
  providers: {
    mill: {
      name: 'Mill',
      env: ['MILL_KEY'],
      settings: { baseURL: 'https://example.com' },
      models: {
        coarse: { variants: [{ id: 'fine', settings: { size: 1 } }], cost: { input: 1, output: 2 }, limit: { context: 1000, output: 100 } },
      },
    },
  },
}

export const catalogGroups: StrictPlans = {
  async choices(client, { directory }) {
    // A folder of its own keeps this configuration away from the groups that work in `directory`
    // itself. `mkdir` is not recursive here, so a second run in the same directory fails.
    const location = { directory: join(directory, 'configured') }
    await mkdir(location.directory)
    await writeFile(join(location.directory, 'opencode.json'), JSON.stringify(configuration))
    await client.agent.list({ location })
    await client.command.list({ location })
    await client.skill.list({ location })
    await client.plugin.list({ location })
    await client.plugin.check({ location })
    await client.plugin.update({ location, targets: ['demonstration-plugin'] })
    await client.provider.list({ location })
    await client.model.list({ location })
    await client.model.default({ location })
    await client.config.get({ location })
    await client.websearch.providers({ location })
    await client.file.find({ location, query: 'opencode', type: 'file', limit: 5 })
    await client.vcs.get({ location })
  },

  async integrations(client, { directory }) {
    const location = { directory }
    // Spread into the calls below, which add only what differs between them.
    const lantern = { location, integrationID: 'lantern' }
    await client.integration.list({ location })
    await client.integration.connect.key({ ...lantern, key: 'secret', answer: { region: 'north' } })
    // Two sign-ins are begun, since one attempt cannot show both ends: this one is completed and
    // then asked for its status, the device one is cancelled.
    const code = (await client.integration.oauth.connect({ ...lantern, methodID: 'account' })).data
    await client.integration.oauth.complete({ ...lantern, attemptID: code.attemptID, code: signInCode })
    await client.integration.oauth.status({ ...lantern, attemptID: code.attemptID })
    const device = (await client.integration.oauth.connect({ ...lantern, methodID: 'device' })).data
    await client.integration.oauth.cancel({ ...lantern, attemptID: device.attemptID })
    const harbour = { location, integrationID: 'harbour' }
    await client.integration.connect.external({ ...harbour, methodID: 'workspace', answer: { workspace: 'team' } })
    const command = (await client.integration.command.connect({ ...harbour, methodID: 'program' })).data
    await client.integration.command.status({ ...harbour, attemptID: command.attemptID })
    await client.integration.command.cancel({ ...harbour, attemptID: command.attemptID })

    // Read only now, after the key and the completed sign-in, so that there are connections to go
    // through.
    const { connections } = (await client.integration.get(lantern)).data
    for (const connection of connections) {
      // The credential calls take the id of a stored credential, so connections of other types are
      // passed over.
      if (connection.type !== 'credential') continue
      await client.credential.activate({ credentialID: connection.id })
      await client.credential.update({ credentialID: connection.id, label: 'Another name' })
      // Removing comes last: the two calls before need the credential to be there still.
      await client.credential.remove({ credentialID: connection.id })
    }
  },

  async mcp(client, { directory }) {
    // The folder and its configuration come from `choices`. This group makes neither, so it has to
    // run after it.
    const location = { directory: join(directory, 'configured') }
    await client.mcp.add({ location, server: 'added', config: new Mcp.LocalConfig({ type: 'local', command: ['program'] }) })
    await client.mcp.list({ location })
    await client.mcp.disconnect({ location, server: 'added' })
    // Connected again after the disconnect, so both directions are called on the same server
    // before it is removed.
    await client.mcp.connect({ location, server: 'added' })
    await client.mcp.remove({ location, server: 'added' })
  },

  async shells(client, { directory }) {
    const location = { directory }
    const { id: sessionID } = await client.session.create({ location })
    // The sleep keeps the command alive long enough to be listed, read and removed. With `echo`
    // alone it could be over before the list is asked for.
    await client.session.shell({ sessionID, command: 'echo begun; sleep 5' })
    const [shell] = (await client.shell.list({ location })).data
    // Without this check an empty list would end in a less telling error about a missing id.
    if (!shell) throw new Error('The command does not show')
    await client.shell.output({ location, id: shell.id, cursor: 0, limit: 100 })
    await client.shell.remove({ location, id: shell.id })
  },
}
