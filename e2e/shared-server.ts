import { test as base } from './worker'

export { expect } from '@playwright/test'

/** Like Playwright's own `test`, with a server for each worker. Pages open below its address. */
export const test = base.extend({ baseURL: ({ server }, provide) => provide(server.address) })
