import { parseUrl } from '../../../lib/parse-url'
import { createPageTools, type PageTools } from './page-tools'

/** The text of a script that does this in a page, and whose value is what came of it. */
export function writePageScript<Parameters extends object>(
  action: (tools: PageTools, parameters: Parameters) => unknown,
  parameters: Parameters,
): string {
  return `(${action})((${createPageTools})(), ${JSON.stringify(parameters)})`
}

export const applicationRefusal = 'This page is the application that you run in. You can not work in it; open another one.'

/**
 * A view may keep a script until a page has loaded. By then it can be another one, or the agent has been told that nothing came of it.
 * `latest`: in milliseconds from now. It counts only when two clocks agree: pages change the one, and the computer's own may be set anew.
 */
export function onlyOnPage(script: string, address: string, latest: number): string {
  const { origin, pathname, search } = parseUrl(address) ?? {}
  const isThere = `location.origin + location.pathname + location.search === ${JSON.stringify(`${origin}${pathname}${search}`)}`
  const isInTime = `Math.min(Date.now(), performance.timeOrigin + performance.now()) < ${Date.now() + latest}`
  const refuse = (error: string) => JSON.stringify({ ok: false, error })
  const gone = refuse('The tab has gone on to another page since you last looked. Take a new snapshot first.')
  // Of another server: there is more than one on many a machine, and whoever comes from it needs no password.
  const isApplication = 'document.querySelector(\'meta[name="application-name"][content="Morvalen"]\')'
  return `!(${isThere} && ${isInTime}) ? ${gone} : ${isApplication} ? ${refuse(applicationRefusal)} : ${script}`
}
