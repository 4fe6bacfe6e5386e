import { z } from 'zod'

// Streams and sockets of a page can carry no headers. Where a server of the user needs some, such as for a proxy before it, the server
// on the user's own computer opens them for the page. It does that only for pages of that computer.

const path = '/api/morvalen/realtime-proxy'

/** POST: a server that the page works with, and what it has to be sent along. Kept until this one ends. */
export const proxiedServersPath = `${path}/servers`
export const proxiedServer = z.object({ url: z.url({ protocol: /^https?$/ }), headers: z.record(z.string(), z.string()) })
export type ProxiedServer = z.output<typeof proxiedServer>

/** GET an event stream, WS a socket. Both name it whole in the query `url`. */
export const proxiedStreamPath = `${path}/sse`
export const proxiedSocketPath = `${path}/ws`
