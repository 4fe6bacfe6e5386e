// Loaded into every Node.js program of a measured server: it tells on request what it holds.
const { writeFileSync } = require('node:fs')
const { setTimeout: wait } = require('node:timers/promises')
const { setFlagsFromString, writeHeapSnapshot } = require('node:v8')
const { runInNewContext } = require('node:vm')

const place = `${process.env.HOLDINGS_FOLDER}/${process.pid}`
process.on('SIGUSR2', async () => {
  const handles = {}
  for (const name of process.getActiveResourcesInfo()) handles[name] = (handles[name] ?? 0) + 1
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc')
  for (let pass = 0; pass < 3; pass += 1) {
    collectGarbage()
    // What was collected is cleaned up after in tasks of their own, which let go of more.
    await wait(20)
  }
  writeHeapSnapshot(`${place}.heapsnapshot`)
  writeFileSync(place, JSON.stringify(handles))
})
