import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { PublishedOpenCode } from './published-opencode'

// The same OpenCode, to try the application with by hand:
//   npx tsx server/opencode/test-published/start.ts --version=2.0.12 --terse --delay=500
// Then start the server with OPENCODE_URL set to the address that this prints. Enter ends it in the midst of whatever it does, and
// starts it again.

const { values } = parseArgs({
  options: { version: { type: 'string' }, terse: { type: 'boolean', default: false }, delay: { type: 'string', default: '0' } },
})
const { version, terse: isTerse, delay } = values
const openCode = await new PublishedOpenCode({ isTerse, delay: Number(delay), ...(version && { version }) }).start()
console.log(openCode.address)

setInterval(() => openCode.faults.splice(0).forEach((fault) => console.error(fault)), 500)
createInterface({ input: process.stdin }).on('line', async () => {
  await openCode.stop()
  await openCode.start()
  console.log('It has started again.')
})
