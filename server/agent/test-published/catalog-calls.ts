import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { Mcp } from '@opencode-ai/schema/mcp'
import { signInCode } from '../catalog/scripted-integrations'
import { changeWithGit } from '../tools/files/git'
import type { StrictPlans } from './strict-client'

const configuration = {
  model: 'mill/coarse#fine',
  permissions: [{ action: 'webfetch', resource: '*', effect: 'ask' }],
  agents: {
    miller: { mode: 'subagent', description: 'Grinds', model: 'mill/coarse', steps: 5, color: '#aa8844', request: { body: { temperature: 0.2 } } },
  },
  commands: { grind: { template: 'Grind $1', agent: 'miller', model: { providerID: 'mill', model: 'coarse', variant: 'fine' } } },
  references: { here: './docs' },
  plugins: ['some-plugin@1.0.0', './local-plugin.ts'],
  mcp: {
    servers: { remote: { type: 'remote', url: 'https://example.com/mcp', oauth: false }, off: { type: 'local', command: ['x'], disabled: true } },
  },
  providers: {
    mill: {
      name: 'Mill', env: ['MILL_KEY'], settings: { baseURL: 'https://example.com' },
      models: {
        coarse: { variants: [{ id: 'fine', settings: { size: 1 } }], cost: { input: 1, output: 2 }, limit: { context: 1000, output: 100 } },
      },
    },
  },
  // Its sign-in through another program is newer than the published form.
  experimental: { policies: [{ action: 'provider.use', resource: 'harbour', effect: 'deny' }] },
}

export const catalogGroups: StrictPlans = {
  async choices(client, { directory }) {
    const location = { directory: join(directory, 'configured') }
    await mkdir(location.directory)
    await writeFile(join(location.directory, 'opencode.json'), JSON.stringify(configuration))
    await client.agent.list({ location })
    await client.agent.get({ location, agentID: 'miller' })
    await client.command.list({ location })
    await client.skill.list({ location })
    await client.reference.list({ location })
    await client.plugin.list({ location })
    await client.provider.list({ location })
    await client.provider.get({ location, providerID: 'mill' })
    await client.model.list({ location })
    await client.model.default({ location })
    await client.config.get({ location })
    await client.websearch.providers({ location })
    await client.websearch.query({ location, query: 'flour' })
    await client.integration.list({ location })
  },

  async integrations(client, { directory }) {
    const location = { directory: join(directory, 'configured') }
    const lantern = { location, integrationID: 'lantern' }
    await client.integration.get({ location, integrationID: 'nothing' })
    await client.integration.connect.key({ ...lantern, key: 'secret', answer: { region: 'north' } })
    const code = (await client.integration.oauth.connect({ ...lantern, methodID: 'account' })).data
    await client.integration.oauth.complete({ ...lantern, attemptID: code.attemptID, code: signInCode })
    await client.integration.oauth.status({ ...lantern, attemptID: code.attemptID })
    const device = (await client.integration.oauth.connect({ ...lantern, methodID: 'device' })).data
    await client.integration.oauth.cancel({ ...lantern, attemptID: device.attemptID })
    const program = { location: { directory }, integrationID: 'harbour' }
    const command = (await client.integration.command.connect({ ...program, methodID: 'program' })).data
    await client.integration.command.status({ ...program, attemptID: command.attemptID })
    await client.integration.command.cancel({ ...program, attemptID: command.attemptID })

    const { connections } = (await client.integration.get(lantern)).data ?? { connections: [] }
    for (const connection of connections) {
      if (connection.type !== 'credential') continue
      await client.credential.update({ location, credentialID: connection.id, label: 'Another name' })
      await client.credential.remove({ location, credentialID: connection.id })
    }

    const service = createServer((_request, response) => response.setHeader('content-type', 'application/json').end('{"name":"A service"}'))
    await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve))
    await client.integration.wellknown.add({ location, url: `http://127.0.0.1:${(service.address() as AddressInfo).port}` })
    service.close()
  },

  async mcp(client, { directory }) {
    const location = { directory: join(directory, 'configured') }
    await client.mcp.add({ location, server: 'added', config: new Mcp.LocalConfig({ type: 'local', command: ['program'] }) })
    await client.mcp.list({ location })
    await client.mcp.disconnect({ location, server: 'added' })
    await client.mcp.connect({ location, server: 'added' })
    await client.mcp.resource.catalog({ location })
    await client.mcp.remove({ location, server: 'added' })
  },

  async files(client, { directory }) {
    const location = { directory }
    await writeFile(join(directory, 'flour and water.txt'), 'mixed')
    await client.file.list({ location })
    await client.file.find({ location, query: 'flour', type: 'file', limit: 5 })
  },

  async shells(client, { directory }) {
    const location = { directory }
    const { id } = (await client.shell.create({ location, command: 'echo begun; sleep 5', timeout: 0, metadata: { from: 'test' } })).data
    await client.shell.list({ location })
    await client.shell.get({ location, id })
    await client.shell.timeout({ location, id, timeout: 10_000 })
    await client.shell.output({ location, id, cursor: 0, limit: 100 })
    await client.shell.remove({ location, id })
  },

  async repository(client, { directory }) {
    const location = { directory: join(directory, 'repository') }
    await mkdir(location.directory)
    await changeWithGit(location.directory, ['init', '--quiet'])
    await writeFile(join(location.directory, 'a.txt'), 'a\n')
    await changeWithGit(location.directory, ['add', '.'])
    await changeWithGit(location.directory, ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '--message=First'])
    await writeFile(join(location.directory, 'a.txt'), 'b\n')
    await client.vcs.get({ location })
    await client.vcs.status({ location })
    await client.vcs.diff({ location, mode: 'working', context: 1 })

    const { id: projectID } = await client.project.current({ location })
    const made = await client.worktree.create({ projectID, strategy: 'git', directory: join(directory, 'worktrees'), name: 'a-branch' })
    await client.worktree.list({ projectID })
    await client.worktree.refresh({ projectID })
    await client.worktree.remove({ projectID, directory: made.directory, force: false })
  },
}
