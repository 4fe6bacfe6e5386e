import { freemem, loadavg } from 'node:os'
import { describeAddress, type DiagnosticEvent, type LocalDiagnostics } from '../../src/contract/diagnostics'
import type { Room } from '../services'

/** Sees all calls, so it comes first. */
export const failedCallsRoom: Room = ({ http }, { journal }) => {
  http.use(async (context, next) => {
    await next()
    const { req, res, error } = context
    if (res.status < 500 || req.raw.signal.aborted) return
    const call = `${req.method} ${describeAddress(req.path)} answered ${res.status}`
    const reason = error && 'status' in error ? ` ${error.message}` : ''
    journal.note('http', `${call}.${reason}`)
  })
}

export const diagnosticsRoom: Room = ({ http }, { journal }) => {
  http.get('/api/diagnostics/local-files', (context) => {
    const { events, coverage } = journal.read()
    return context.json<LocalDiagnostics>({ events: [...events, describeProcess()], coverage }, 200, { 'cache-control': 'no-store' })
  })
}

function describeProcess(): DiagnosticEvent {
  const megabytes = (bytes: number) => Math.round(bytes / 2 ** 20)
  const { rss, heapUsed } = process.memoryUsage()
  const detail =
    `node=${process.version} system=${process.platform}/${process.arch} upMinutes=${Math.round(process.uptime() / 60)} ` +
    `memoryMB=${megabytes(rss)} heapMB=${megabytes(heapUsed)} freeMB=${megabytes(freemem())} load=${loadavg()[0]!.toFixed(1)}`
  return { at: Date.now(), source: 'server', action: 'process snapshot', detail }
}
