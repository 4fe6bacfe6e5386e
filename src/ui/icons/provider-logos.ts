import { servedProviderLogos } from '../../contract/provider-logos'

// A provider's logo is looked for among the application's own files, then at the server.

const aliases = new Map(
  Object.entries({
    codex: 'openai',
    chatgpt: 'openai',
    claude: 'anthropic',
    'cline-pass': 'cline',
    gemini: 'google',
    'evroc-ai': 'evroc',
    evrocai: 'evroc',
    'ollama-cloud': 'ollama',
    copilot: 'github-copilot',
    'wafer-ai': 'wafer.ai',
    wafer: 'wafer.ai',
  }),
)

const localFiles = import.meta.glob<string>('./provider-logos/*.svg', { eager: true, query: '?url', import: 'default' })
const localLogos = new Map(Object.entries(localFiles).map(([path, url]) => [path.replace(/^.*\/|\.svg$/g, '').toLowerCase(), url]))

/** The names under which the logo may be known, the likeliest first. */
export function providerLogoCandidates(providerId: string | null | undefined): string[] {
  const written = (providerId ?? '')
    .toLowerCase()
    .trim()
    .replace(/^models\./, '')
    .replace(/^provider\./, '')
    .replace(/\s+/g, '-')
  const id = written.replace(/[^a-z0-9_\-./:]/g, '')
  const head = id.split(/[/:]/)[0] || id
  const candidates = [id.startsWith('exe-') ? 'exe-dev' : '', aliases.get(id), aliases.get(head), id, head]
  return [...new Set(candidates.filter((candidate): candidate is string => !!candidate))]
}

function hasProviderLogo(logoId: string): boolean {
  return localLogos.has(logoId)
}

/** Every row of a list asks. */
const knownSources = new Map<string | null | undefined, readonly string[]>()

/** The addresses to try, one after the other. */
export function providerLogoSources(providerId: string | null | undefined): readonly string[] {
  if (!knownSources.has(providerId)) knownSources.set(providerId, findSources(providerId))
  return knownSources.get(providerId)!
}

function findSources(providerId: string | null | undefined): string[] {
  const candidates = providerLogoCandidates(providerId)
  const local = localLogos.get(candidates.find(hasProviderLogo) ?? '')
  const served = candidates.find((candidate) => servedProviderLogos.has(candidate))
  return [...(local ? [local] : []), ...(served ? [`/logos/${served}.svg`] : [])]
}

const preloaded = new Set<string>()

/** So that a list of models opens with its logos in place. */
export function preloadProviderLogos(providerIds: Iterable<string | null | undefined>): void {
  if (typeof Image === 'undefined') return
  for (const providerId of providerIds) {
    const [url] = providerLogoSources(providerId)
    if (!url || preloaded.has(url)) continue
    preloaded.add(url)
    const image = new Image()
    image.decoding = 'async'
    image.addEventListener('error', () => preloaded.delete(url))
    image.src = url
    image.decode().catch(() => {})
  }
}
