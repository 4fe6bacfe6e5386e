import { parseUrl } from '../../lib/parse-url'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { isLoopbackHost } from '../../runtime/server-address'
import { trimLinkTrailingPunctuation } from '../core/link-punctuation'

// Finds the address of a development server in what it prints.

type AddressOptions = {
  /** Ports behind another server that the output names: that one is meant to be opened. */
  proxiedPorts?: Iterable<number>
  /** Whether names like `shop.localhost`, which only the server's own machine knows, lead anywhere from here. */
  namedAddressesReachable?: boolean
}

// oxlint-disable-next-line no-control-regex
const controlSequences = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[\d;:?<=>]*[ -/]*[@-~]|\x1b[ -/]*[0-~]|[\x00-\x08\x0b-\x1f\x7f]/g
const urlsInText = /https?:\/\/[^\s"'<>`|\\^]+/gi
/** A line that is nothing but an address, whatever marks stand around it. */
const onlyAddress = /^[^\p{L}\d]*(https?:\/\/\S+?)[^\p{L}\d/]*$/iu
const announcement = /\b(?:local|loopback|listening|running|ready|started|starting|serving|server|available|preview|open)\b/i
const announcedPort = /\b(?:listening|running|started|serving|ready)\b[^\n]{0,60}?(?:\bport\b\s*:?\s*|(?<!\d):)(\d{2,5})\b/i
const proxiedPort = /(?:->|→|\bprox(?:y|ied|ying)\b[^\n]*?\bto\b)\s*(?:https?:\/\/)?(?:localhost|127\.0\.0\.1|\[::1\])?:?(\d{2,5})\b/gi

const wildcardHosts: Record<string, string> = { '0.0.0.0': '127.0.0.1', '[::]': '[::1]' }

function isPort(port: number): boolean {
  return port >= 1 && port <= 65_535
}

/** Of a longer line only its end is looked at: to search 100,000 letters would stop the window. */
const longestLine = 1_000

function plainText(output: string): string {
  return output.replace(controlSequences, '').split('\n').map((line) => line.slice(-longestLine)).join('\n')
}

/** As it can be opened: a server on every address is reached on this machine's own. */
function readAddress(text: string): URL | null {
  const url = parseUrl(trimLinkTrailingPunctuation(text))
  if (url) url.hostname = wildcardHosts[url.hostname] ?? url.hostname
  return url
}

function isLocal(url: URL): boolean {
  return isLoopbackHost(url.hostname)
}

export function readProxiedPorts(output: string): number[] {
  return [...plainText(output).matchAll(proxiedPort)].map((match) => Number(match[1])).filter(isPort)
}

export function areNamedAddressesReachable(): boolean {
  const server = parseUrl(getApiBaseUrl())
  return server === null || isLoopbackHost(server.hostname)
}

/** The addresses that servers said they are reached at, in the order of the output. */
export function findAnnouncedPreviewUrls(output: string, options: AddressOptions = {}): string[] {
  const { proxiedPorts = [], namedAddressesReachable = true } = options
  const text = plainText(output)
  const skipped = new Set(namedAddressesReachable ? [...proxiedPorts, ...readProxiedPorts(text)] : [])
  const found: URL[] = []
  const add = (url: URL | null | undefined) => {
    const isKnown = (other: URL) => other.href === url?.href || (url && isLocal(url) && isLocal(other) && url.port !== '' && other.port === url.port)
    if (url && !skipped.has(Number(url.port)) && !found.some(isKnown)) found.push(url)
  }
  for (const line of text.split('\n')) {
    const alone = onlyAddress.exec(line)
    const address = alone && readAddress(alone[1] ?? '')
    // Alone on a line stand links to help pages, too.
    if (address && isLocal(address) && namedAddressesReachable) add(address)
    else if (announcement.test(line)) {
      const urls = [...line.matchAll(urlsInText)].flatMap(([url]) => readAddress(url) ?? [])
      add(urls.find(({ port }) => port !== '') ?? urls[0])
    }
  }
  const port = Number(announcedPort.exec(text)?.[1])
  if (isPort(port)) add(parseUrl(`http://127.0.0.1:${port}/`))
  return found.map(({ href }) => href)
}

/** The one address in the output that is most likely the page to look at. */
export function findPreviewUrlInOutput(output: string, options: AddressOptions & { requireAnnounced?: boolean } = {}): string | null {
  const { requireAnnounced = false, proxiedPorts = [], namedAddressesReachable = true } = options
  const announced = findAnnouncedPreviewUrls(output, options).filter((url) => parseUrl(url)?.port)
  const best = announced.find((url) => isLocal(new URL(url))) ?? announced[0]
  if (best || requireAnnounced) return best ?? null

  const skipped = new Set(namedAddressesReachable ? proxiedPorts : [])
  const score = (url: URL) => (isLocal(url) ? 50 : 0) - (url.search || url.hash ? 10 : 0)
  const urls = [...plainText(output).matchAll(urlsInText)]
    .flatMap(([url]) => readAddress(url) ?? [])
    .filter(({ port, username }) => port !== '' && username === '' && !skipped.has(Number(port)))
  return urls.toSorted((one, other) => score(other) - score(one))[0]?.href ?? null
}
