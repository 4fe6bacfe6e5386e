// Loaded into every Node.js program of a measured server: it tells on request what it holds.
const { writeFileSync } = require('node:fs')
const { setFlagsFromString, writeHeapSnapshot } = require('node:v8')
const { runInNewContext } = require('node:vm')

const place = `${process.env.HOLDINGS_FOLDER}/${process.pid}`
process.on('SIGUSR2', () => {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc')
  for (let pass = 0; pass < 3; pass += 1) collectGarbage()
  const handles = {}
  for (const name of process.getActiveResourcesInfo()) handles[name] = (handles[name] ?? 0) + 1
  writeFileSync(place, JSON.stringify({ memory: process.memoryUsage().heapUsed, handles }))
  const { HOLDINGS_SNAPSHOTS: folder } = process.env
  if (folder) writeHeapSnapshot(`${folder}/${process.pid}-${Date.now()}.heapsnapshot`)
})
