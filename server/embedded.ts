// The server as a part of another program, which may start one after the other. Browser tests do: see e2e/server-host.ts.

export { readEnvironment } from './environment'
export { startServer } from './start'
