import { parseUrl } from '../../lib/parse-url'
import { wildcardHosts } from '../../lib/wildcard-hosts'
import { isLoopbackHost } from '../../runtime/server-address'
import { findAddresses } from '../core/link-punctuation'

// Finds the address of a development server in what it prints.

// oxlint-disable-next-line no-control-regex
const controlSequences = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[\d;:?<=>]*[ -/]*[@-~]|\x1b[ -/]*[0-~]|[\x00-\x08\x0b-\x1f\x7f]/g
const urlsInText = /https?:\/\/[^\s"'<>`|\\^]+/gi
/** A line that is nothing but an address, whatever marks stand around it. */
const onlyAddress = /^[^\p{L}\d]*(https?:\/\/\S+?)[^\p{L}\d/]*$/iu
const announcement = /\b(?:local|loopback|listening|running|ready|started|starting|serving|server|available|preview|open)\b/i
const announcedPort = /\b(?:listening|running|started|serving|ready)\b[^\n]{0,60}?(?:\bport(?:s|\(s\))?(?!\w)\s*:?\s*|(?<!\d):)(\d{2,5})\b/i
const proxiedPort = /(?:->|→|\bprox(?:y|ied|ying)\b[^\n]*?\bto\b)\s*(?:https?:\/\/)?(?:localhost|127\.0\.0\.1|\[::1\])?:?(\d{2,5})\b/gi

function isPort(port: number): boolean {
  return port >= 1 && port <= 65_535
}

/** Of a longer line only its end is looked at: to search 100,000 letters would stop the window. */
const longestLine = 1_000

function plainText(output: string): string {
  return output
    .replace(controlSequences, '')
    .split('\n')
    .map((line) => line.slice(-longestLine))
    .join('\n')
}

/** As it can be opened: a server on every address is reached on this machine's own. */
export function readServerAddress(text: string): URL | null {
  const url = parseUrl(text)
  if (url) url.hostname = wildcardHosts[url.hostname] ?? url.hostname
  return url
}

function isLocal(url: URL): boolean {
  return isLoopbackHost(url.hostname)
}

/** `isCertain`: a server of this machine has announced it. Anything else may still give way to such a one. */
type ServedPage = { address: string; isCertain: boolean }

/** Where a server said that it is reached, else an address of this machine that it only mentions: most likely the page to look at. */
export function findServedPage(output: string): ServedPage | null {
  const text = plainText(output)
  // A server behind another one is not the one to be opened.
  const proxied = new Set([...text.matchAll(proxiedPort)].map((match) => Number(match[1])))
  const isInFront = ({ port }: URL) => !proxied.has(Number(port))
  const port = Number(announcedPort.exec(text)?.[1])
  const named = text.split('\n').flatMap((line) => findInLine(line) ?? [])
  const announced = (isPort(port) ? [...named, new URL(`http://127.0.0.1:${port}/`)] : named).filter(isInFront)
  const page = announced.find(isLocal) ?? announced[0] ?? findMentioned(text).find(isInFront)
  return page ? { address: page.href, isCertain: announced.includes(page) && isLocal(page) } : null
}

/** The likeliest first: addresses with a query are mostly those of single calls. */
function findMentioned(text: string): URL[] {
  const pages = readAddresses(text).filter((url) => isLocal(url) && url.port !== '')
  const isPlain = ({ search, hash }: URL) => search === '' && hash === ''
  return [...pages.filter(isPlain), ...pages]
}

function readAddresses(text: string): URL[] {
  return findAddresses(text, urlsInText).flatMap(({ address }) => readServerAddress(address) ?? [])
}

function findInLine(line: string): URL | undefined {
  const [alone] = readAddresses(onlyAddress.exec(line)?.[1] ?? '')
  // Alone on a line stand links to help pages, too.
  if (alone && isLocal(alone)) return alone
  if (!announcement.test(line)) return undefined
  const urls = readAddresses(line)
  return urls.find(({ port }) => port !== '') ?? urls[0]
}
