import { parseUrl } from '../../../lib/parse-url'
import { createPageTools, type PageTools } from './page-tools'

/** The text of a script that does this in a page, and whose value is what came of it. */
export function writePageScript<Parameters extends object>(
  action: (tools: PageTools, parameters: Parameters) => unknown,
  parameters: Parameters,
): string {
  return `(${action})((${createPageTools})(), ${JSON.stringify(parameters)})`
}

/**
 * A view may keep a script until a page has loaded. By then it can be another one, or the agent has been told that nothing came of it.
 * `latest`: in milliseconds from now. Pages sometimes change their calendar, but hardly ever this clock.
 */
export function onlyOnPage(script: string, address: string, latest: number): string {
  const { origin, pathname, search } = parseUrl(address) ?? {}
  const isThere = `location.origin + location.pathname + location.search === ${JSON.stringify(`${origin}${pathname}${search}`)}`
  const isInTime = `performance.timeOrigin + performance.now() < ${Date.now() + latest}`
  const refusal = { ok: false, error: 'The tab has gone on to another page since you last looked. Take a new snapshot first.' }
  return `${isThere} && ${isInTime} ? ${script} : ${JSON.stringify(refusal)}`
}
