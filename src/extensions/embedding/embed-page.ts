import { embeddedPackage, packagePolicy } from '../../contract/extension-policy'
import { EmbeddedModules } from './embed-modules'
import { embedStyle } from './embed-style'
import embeddedScript from './embedded-script.js?raw'
import { encodeText, isInPackage, type LoadFile, PackageReader, textOf } from './package-reader'

// Frames load their files themselves, and can neither go through the relay nor send headers along. There the application fetches a page
// with all that it needs, and makes one document of it.

/** What else names a file, by the attribute. */
const references = [
  ['src', 'img, source, video, audio, embed, track'],
  ['poster', 'video'],
  ['href', 'link[rel~=stylesheet], link[rel~=icon], image, use'],
  ['xlink:href', 'image, use'],
  ['data', 'object'],
] as const

/** `entry`: the path of the page in its package. */
export async function buildExtensionDocument(entry: string, load: LoadFile, origins: readonly string[]): Promise<string> {
  const reader = new PackageReader(load)
  const address = new URL(entry, embeddedPackage).href
  const file = await reader.read(address)
  if (!file) throw new Error('Could not load extension resource (HTTP 404)')
  if (file.type !== 'text/html') throw new Error('Extension entry is not HTML')
  return reader.count(await embedPage(textOf(file), address, { reader, origins, chain: [address] }))
}

type Surroundings = {
  reader: PackageReader
  origins: readonly string[]
  /** The files that have led to this one. */
  chain: readonly string[]
}

async function embedPage(text: string, address: string, surroundings: Surroundings): Promise<string> {
  const { reader, origins, chain } = surroundings
  const page = new DOMParser().parseFromString(text, 'text/html')
  const base = new URL(page.querySelector('base[href]')?.getAttribute('href') ?? address, address).href
  const importMap = page.querySelector('script[type=importmap]')
  const modules = new EmbeddedModules(reader, importMap?.textContent ?? null, base)
  // What only says in advance what will be needed has no use here.
  page
    .querySelectorAll('base, script[type=importmap], link:is([rel~=modulepreload], [rel~=preload], [rel~=prefetch])')
    .forEach((element) => element.remove())

  const embed = (reference: string) => embedReference(reference, base, surroundings)
  const work: Promise<void>[] = []
  const change = async (element: Element, attribute: string, build: (value: string) => Promise<string | null>) => {
    const embedded = await build(element.getAttribute(attribute) ?? '')
    if (embedded !== null) element.setAttribute(attribute, embedded)
  }
  for (const [attribute, selector] of references) {
    for (const element of page.querySelectorAll(selector)) if (element.hasAttribute(attribute)) work.push(change(element, attribute, embed))
  }
  for (const element of page.querySelectorAll('[srcset]')) work.push(change(element, 'srcset', (list) => embedList(list, embed)))
  for (const element of page.querySelectorAll('[style]')) work.push(change(element, 'style', (style) => embedStyle(style, embed)))
  for (const element of page.querySelectorAll('style')) {
    work.push(embedStyle(element.textContent, embed).then((style) => void (element.textContent = style)))
  }
  for (const script of page.querySelectorAll('script')) {
    const source = script.getAttribute('src')
    if (!/^$|javascript|^module$/i.test(script.type)) continue
    if (source === null) script.textContent = modules.resolve(script.textContent, base)
    else if (script.type !== 'module') work.push(change(script, 'src', () => modules.embed(new URL(source, base).href)))
    else {
      // A module that is imported runs once, however often it is named.
      script.removeAttribute('src')
      script.textContent = modules.resolve(`import ${JSON.stringify(new URL(source, base).href)}`, base)
    }
  }
  for (const frame of page.querySelectorAll('iframe[src]')) {
    work.push(
      embedFrame(new URL(frame.getAttribute('src')!, base).href, surroundings).then((document) => {
        if (document === null) return
        frame.removeAttribute('src')
        frame.setAttribute('srcdoc', document)
      }),
    )
  }
  await Promise.all(work)

  // Before everything that the page has written, so that nothing runs or loads ahead of the policy.
  const start = [
    `<meta http-equiv="Content-Security-Policy" content="${packagePolicy('', origins)}">`,
    `<base href="${base}">`,
    // A page within the page has nobody to ask.
    chain.length === 1 && `<script>(()=>{${embeddedScript}})()</script>`,
    `<script type="importmap">${await modules.buildImportMap()}</script>`,
  ]
  return `<!doctype html>\n${start.filter(Boolean).join('')}${page.documentElement.outerHTML}`
}

/** Null leaves it as it is: it leads elsewhere, or nowhere. */
async function embedReference(reference: string, base: string, surroundings: Surroundings): Promise<string | null> {
  const { reader, chain } = surroundings
  if (reference.trim() === '' || reference.startsWith('#') || !URL.canParse(reference, base)) return null
  const url = new URL(reference, base)
  const { hash } = url
  url.hash = ''
  if (url.origin !== new URL(embeddedPackage).origin) return url.protocol === 'data:' ? null : url.href + hash
  if (chain.includes(url.href)) throw new Error('Circular extension resource reference')
  const file = await reader.read(url.href)
  if (!file) return null
  if (file.type !== 'text/css') return reader.embed(file) + hash
  const inside = { ...surroundings, chain: [...chain, url.href] }
  return reader.embed(encodeText(file.type, await embedStyle(textOf(file), (inner) => embedReference(inner, url.href, inside))))
}

/** A page in the page. As text it keeps the content policy of the one around it in every browser. */
async function embedFrame(address: string, surroundings: Surroundings): Promise<string | null> {
  const { reader, chain } = surroundings
  const [file] = address.split('#')
  if (!isInPackage(address)) return null
  if (chain.includes(file!)) throw new Error('Circular extension resource reference')
  const read = await reader.read(file!)
  if (read?.type !== 'text/html') return null
  return reader.count(await embedPage(textOf(read), file!, { ...surroundings, chain: [...chain, file!] }))
}

async function embedList(list: string, embed: (reference: string) => Promise<string | null>): Promise<string> {
  const candidates = [...list.matchAll(/\s*(data:\S+|[^\s,]\S*?)(?:\s+([^,]+))?\s*(?:,|$)/g)]
  const embedded = await Promise.all(
    candidates.map(async ([, reference = '', size]) => [(await embed(reference)) ?? reference, size].filter(Boolean).join(' ')),
  )
  return embedded.join(', ')
}
