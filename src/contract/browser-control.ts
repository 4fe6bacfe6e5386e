import { z } from 'zod'

// The agent's web tool works in the pages that a window shows. The server asks all windows at once; the first that claims
// the request carries it out and sends back what came of it.

/** The longest that the agent waits, in milliseconds. After that a window must not act any more. */
export const longestBrowserAction = 60_000

export const browserActions = ['open', 'back', 'forward', 'capture', 'resize', 'snapshot', 'click', 'type', 'inspect', 'scroll'] as const
export type BrowserAction = `browser.${(typeof browserActions)[number]}`

export const browserClaim = z.object({ requestId: z.string().min(1) })
export const browserClaimAnswer = z.object({ granted: z.boolean() })

export const browserOutcome = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true), data: z.record(z.string(), z.unknown()) }),
  z.object({ ok: z.literal(false), error: z.string() }),
])
/** `data` is the agent's answer, `error` a sentence for it. */
export type BrowserOutcome = z.output<typeof browserOutcome>

export const browserResult = z.intersection(browserClaim, browserOutcome)

/** A socket that leads to a port of the server's machine. A URL token opens it only if it was made for terminals. */
export const portTunnelPath = '/api/system/port-tunnel'

/** A program on the server's machine that answers in a browser. `folder`: where it works, if the machine tells. */
export const devServer = z.object({
  url: z.url({ protocol: /^https?$/ }),
  port: z.int().min(1).max(65_535),
  folder: z.string().optional(),
})
export type DevServer = z.output<typeof devServer>
export const devServerList = z.object({ servers: z.array(devServer) })

export const pageAddress = z.object({ url: z.url({ protocol: /^https?$/ }).max(4000) })
/** `isHeld`: browsers show the page again without asking its server. */
export const heldPage = z.object({ isHeld: z.boolean() })
