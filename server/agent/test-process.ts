import { openTestAgent } from './test-agent'

// For tests only: an agent in a process of its own, to be killed. Its runs begin a tool call and never end it.

const agent = await openTestAgent(process.argv[2] ?? '', async (run) => {
  const { messageID } = await run.startStep()
  const call = { assistantMessageID: messageID, id: `call_${messageID}` }
  run.emit('session.tool.input.started', { ...call, name: 'shell' })
  run.emit('session.tool.called', { ...call, input: { command: 'sleep' }, executed: false })
  await new Promise((_resolve, reject) => run.signal.addEventListener('abort', () => reject(run.signal.reason)))
})
console.log(JSON.stringify({ port: agent.port }))
