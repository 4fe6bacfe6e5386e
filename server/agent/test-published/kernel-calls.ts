import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { StrictPlans } from './strict-client'

export const kernelGroups: StrictPlans = {
  async service(client, { directory }) {
    const location = { directory }
    await client.health.get()
    await client.server.get()
    await client.location.get({ location })
    await client.project.list()
    await client.project.current({ location })
    await client.debug.location.list()
    await client.debug.location.evict({ location })
    await client.migration.v1.status()
    await client.generate.text({ location, prompt: 'Say hello.' })
  },

  async records(client, { directory }) {
    const other = join(directory, 'other')
    await mkdir(other, { recursive: true })
    const { id: sessionID } = await client.session.create({ title: 'Strict', location: { directory } })
    await client.session.get({ sessionID })
    await client.session.rename({ sessionID, title: 'Stricter' })
    await client.session.switchAgent({ sessionID, agent: 'plan' })
    await client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'instant' } })
    await client.session.move({ sessionID, directory: other })
    const files = [{ uri: 'data:text/plain,hi%20there', name: 'a.txt' }]
    await client.session.prompt({ sessionID, text: 'hello', resume: false, files, agents: [{ name: 'plan' }] })
    const metadata = { deep: { value: [1, null] } }
    await client.session.synthetic({ sessionID, text: 'a note', description: 'Note', metadata, resume: false })
    await client.session.inbox.list({ sessionID })
    await client.session.instructions.entry.put({ sessionID, key: 'style', value: { short: true } })
    await client.session.instructions.entry.list({ sessionID })
    await client.session.environment({ sessionID, variables: { NAME: 'value' } })

    await client.session.prompt({ sessionID, text: 'go on' })
    await client.session.wait({ sessionID })
    await client.session.instructions.entry.remove({ sessionID, key: 'style' })
    await client.session.compact({ sessionID })
    await client.session.wait({ sessionID })
    await client.session.view({ sessionID, idle: Date.now() })
    await client.session.context({ sessionID })
    await client.session.generate({ sessionID, prompt: 'Sum up.' })

    const { data: messages } = await client.message.list({ sessionID, limit: 200 })
    const user = messages.find((message) => message.type === 'user')
    if (!user) throw new Error('The prompt is missing in the list')
    await client.session.message({ sessionID, messageID: user.id })
    await client.session.fork({ sessionID, boundary: { type: 'before', messageID: user.id } })
    await client.session.fork({ sessionID, boundary: { type: 'through' } })
    await client.session.revert.stage({ sessionID, messageID: user.id })
    await client.session.revert.clear({ sessionID })
    await client.session.revert.stage({ sessionID, messageID: user.id, files: false })
    await client.session.revert.commit({ sessionID })

    const { cursor } = await client.session.list({ directory, limit: 1, parentID: null })
    if (cursor.next) await client.session.list({ cursor: cursor.next })
    for await (const _event of client.session.log({ sessionID })) continue
    await client.session.export({ sessionID, sanitize: true })
    const { info, messages: exported } = await client.session.export({ sessionID })
    await client.session.remove({ sessionID })
    await client.session.import({ info, messages: exported, location: { directory } } as never)
  },

  async work(client, { directory }) {
    const { id: sessionID } = await client.session.create({ location: { directory } })
    await client.session.shell({ sessionID, command: 'echo hello' })
    await client.session.command({ sessionID, command: 'show', arguments: '' })
    await client.session.active()
    await client.session.background({ sessionID })
    await client.session.interrupt({ sessionID, continue: false })
    const waiting = await client.session.prompt({ sessionID, text: 'one', delivery: 'queue', resume: false })
    await client.session.inbox.steer({ sessionID, inboxID: waiting.id })
    await client.session.interrupt({ sessionID })
    for (const action of ['queue', 'cancel'] as const) {
      const { id: inboxID } = await client.session.prompt({ sessionID, text: action, resume: false })
      await client.session.inbox[action]({ sessionID, inboxID })
    }
    const [skill] = (await client.skill.list({ location: { directory } })).data
    if (!skill) throw new Error('There is no skill to activate')
    await client.session.skill({ sessionID, skill: skill.id, resume: false })
  },

  async permissions(client, { directory }) {
    const location = { directory }
    const { id: sessionID } = await client.session.create({ location })
    const ask = () => client.permission.create({ sessionID, action: 'external_directory', resources: ['/elsewhere'], save: ['/elsewhere'] })
    const { id: requestID, effect } = await ask()
    if (effect !== 'ask') throw new Error(`The rules should ask about other folders, not ${effect}`)
    await client.permission.request.list({ location })
    await client.permission.list({ sessionID })
    await client.permission.get({ sessionID, requestID })
    await client.permission.reply({ sessionID, requestID, reply: 'always' })
    for (const saved of await client.permission.saved.list()) await client.permission.saved.remove({ id: saved.id })
  },

  async forms(client, { directory }) {
    const location = { directory }
    const { id: sessionID } = await client.session.create({ location })
    const fields = [{ key: 'name', type: 'string', title: 'Name', required: true }, { key: 'age', type: 'integer', minimum: 1 }]
    const form = { sessionID, title: 'About you', fields } as never
    const { id: formID } = await client.form.create(form)
    await client.form.request.list({ location })
    await client.form.list({ sessionID })
    await client.form.get({ sessionID, formID })
    await client.form.reply({ sessionID, formID, answer: { name: 'Ada', age: 36 } })
    await client.form.state({ sessionID, formID })
    await client.form.cancel({ sessionID, formID: (await client.form.create(form)).id })
  },
}
