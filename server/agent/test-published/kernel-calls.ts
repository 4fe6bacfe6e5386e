/*
 * Calls the kernel side of the client: the service, the life of a session, its work, permissions
 * and forms. A group fails when a call rejects or when one of its own checks throws, such as for a
 * diff without changes. The groups make their own sessions and do not pass any on, but inside a
 * group the calls build on each other: ids come from earlier answers, and a wait stands between
 * starting work and looking at its results.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { DateTime } from 'effect'
import type { StrictPlans } from './strict-client'

const model = { providerID: 'demonstration', id: 'instant' }

export const kernelGroups: StrictPlans = {
  async service(client, { directory }) {
    const location = { directory }
    await client.server.info()
    await client.location.get({ location })
    await client.project.list()
    await client.debug.location.list()
    await client.debug.location.evict({ location })
    await client.generate.text({ prompt: 'Say hello.' })
  },

  async records(client, { directory }) {
    const other = join(directory, 'other')
    // Recursive, so a folder that is there already is no error.
    await mkdir(other, { recursive: true })
    const { id: sessionID } = await client.session.create({ title: 'Strict', location: { directory } })
    await client.session.get({ sessionID })
    await client.session.update({ sessionID, title: 'Stricter' })
    await client.session.switchAgent({ sessionID, agent: 'plan' })
    await client.session.switchModel({ sessionID, model })
    await client.session.move({ sessionID, directory: other })
    // The data URI carries the file's content itself, here `hi there`, so no file has to exist on
    // disk.
    const files = [{ uri: 'data:text/plain,hi%20there', name: 'a.txt' }]
    await client.session.prompt({ sessionID, text: 'hello', resume: false, files, agents: [{ name: 'plan' }] })
    // An object, a list and a null inside each other, to see that nested values pass the client's
    // checks.
    const metadata = { deep: { value: [1, null] } }
    await client.session.synthetic({ sessionID, text: 'a note', description: 'Note', metadata, resume: false })
    // Asked for before the prompt that is sent without `resume: false`, while the two inputs above
    // can still be waiting.
    await client.session.inbox.list({ sessionID })
    await client.session.instructions.entry.put({ sessionID, key: 'style', value: { short: true } })
    await client.session.instructions.entry.list({ sessionID })
    await client.session.environment({ sessionID, variables: { NAME: 'value' } })

    await client.session.prompt({ sessionID, text: 'go on' })
    // The run has to be over before the instructions are changed and the session is compacted;
    // compacting is waited for in the same way.
    await client.session.wait({ sessionID })
    await client.session.instructions.entry.remove({ sessionID, key: 'style' })
    await client.session.compact({ sessionID })
    await client.session.wait({ sessionID })
    // The client takes a DateTime from Effect here, not plain milliseconds.
    await client.session.view({ sessionID, idle: DateTime.makeUnsafe(Date.now()) })

    const { data: messages } = await client.message.list({ sessionID, limit: 200 })
    const user = messages.find((message) => message.type === 'user')
    if (!user) throw new Error('The prompt is missing in the list')
    await client.session.message.get({ sessionID, messageID: user.id })
    // Two forms of the same call: a copy up to the user's message, then one of the whole session.
    await client.session.fork({ sessionID, before: user.id })
    await client.session.fork({ sessionID })
    // Staged twice because clearing takes the first one back, and committing needs something
    // staged.
    await client.session.revert.stage({ sessionID, messageID: user.id, files: true })
    await client.session.revert.clear({ sessionID })
    await client.session.revert.stage({ sessionID, messageID: user.id })
    await client.session.revert.commit({ sessionID })

    // With one session per page a further page is likely, as the forks have added sessions. The
    // next call sends nothing but the cursor, and is left out when there is none.
    const { cursor } = await client.session.list({ directory, limit: 1, parentID: null })
    if (cursor.next) await client.session.list({ cursor: cursor.next })
    for await (const _event of client.session.log({ sessionID })) continue
    await client.session.export({ sessionID, sanitize: true })
    // The sanitized export above is only called and dropped; this full one is what gets imported.
    const { info, messages: exported } = await client.session.export({ sessionID })
    // Removed before the import, so that the imported session does not meet the one it was
    // exported from.
    await client.session.remove({ sessionID })
    await client.session.import({ info, messages: exported, location: { directory } } as never)
  },

  async work(client, { directory }) {
    const { id: sessionID } = await client.session.create({ location: { directory }, model })
    await client.session.shell({ sessionID, command: 'echo hello' })
    await client.session.command({ sessionID, name: 'show', text: 'edit' })
    await client.session.active()
    // The diff is only worth asking for once the command has finished. The check after it makes
    // sure that the diff held at least one file, as an empty list would prove little about its
    // form.
    await client.session.wait({ sessionID })
    const changes = await client.session.diff({ sessionID, context: 3 })
    if (changes.length === 0) throw new Error('The script has changed nothing')
    await client.session.background({ sessionID })
    await client.session.interrupt({ sessionID, resume: false })
    const { id: inboxID } = await client.session.prompt({ sessionID, text: 'one', delivery: 'queue', resume: false })
    // The same id twice: the first call finds the input waiting, the second finds it gone, and the
    // client must accept both answers.
    for (const _time of ['waiting', 'gone']) await client.session.inbox.cancel({ sessionID, inboxID })
  },

  async permissions(client, { directory }) {
    const location = { directory }
    const { id: sessionID } = await client.session.create({ location })
    const question = { sessionID, action: 'external_directory', resources: ['/elsewhere'], save: ['/elsewhere'] }
    const { id: requestID, effect } = await client.permission.create(question)
    // Any effect but `ask` would leave no open request, and the lists and the reply below would
    // have nothing to work on.
    if (effect !== 'ask') throw new Error(`The rules should ask about other folders, not ${effect}`)
    await client.permission.request.list({ location })
    await client.permission.list({ sessionID })
    await client.permission.reply({ sessionID, requestID, decision: 'always' })
    // Whatever the reply has saved is removed again, so that it cannot decide later requests.
    for (const saved of await client.permission.saved.list()) await client.permission.saved.remove({ id: saved.id })
  },

  async forms(client, { directory }) {
    const location = { directory }
    const { id: sessionID } = await client.session.create({ location })
    const fields = [
      { key: 'name', type: 'string', title: 'Name', required: true },
      { key: 'age', type: 'integer', minimum: 1 },
    ]
    // `as never` turns the type check off for this argument, so a wrong field shows only when the
    // call is made.
    const form = { sessionID, title: 'About you', fields } as never
    const { id: formID } = await client.session.form.create(form)
    await client.form.list({ location })
    await client.session.form.list({ sessionID })
    await client.session.form.reply({ sessionID, formID, answer: { name: 'Ada', age: 36 } })
    // A second form is needed, because the first has been answered by now.
    await client.session.form.cancel({ sessionID, formID: (await client.session.form.create(form)).id, message: 'Nobody is here' })
  },
}
