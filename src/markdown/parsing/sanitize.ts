import createSanitizer, { type Config, type DOMPurify } from 'dompurify'
import { escapeAttributes, escapeHtml } from './escape-html'
import { renderImageLabel } from '../images/image-label'
import type { ImageMode } from './markdown-parser'
import { isExternalSource } from '../images/media-sources'

// Whatever a text says, only what is listed here gets into the page. Drawings (formulas, diagrams) have their own list in
// sanitize-drawing.ts, so that nothing written in a text can use what they need.

const allowedTags = [
  'a',
  'abbr',
  'b',
  'blockquote',
  'br',
  'caption',
  'center',
  'cite',
  'code',
  'col',
  'colgroup',
  'dd',
  'del',
  'details',
  'dfn',
  'div',
  'dl',
  'dt',
  'em',
  'figcaption',
  'figure',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'hr',
  'i',
  'img',
  'input',
  'ins',
  'kbd',
  'li',
  'mark',
  'ol',
  'p',
  'picture',
  'pre',
  'q',
  'rp',
  'rt',
  'ruby',
  's',
  'samp',
  'small',
  'source',
  'span',
  'strike',
  'strong',
  'sub',
  'summary',
  'sup',
  'table',
  'tbody',
  'td',
  'tfoot',
  'th',
  'thead',
  'time',
  'tr',
  'tt',
  'u',
  'ul',
  'var',
  'video',
  'wbr',
]

const allowedAttributes = [
  'align',
  'alt',
  'checked',
  'class',
  'colspan',
  'controls',
  'datetime',
  'dir',
  'disabled',
  'height',
  'href',
  'lang',
  'loop',
  'media',
  'muted',
  'open',
  'preload',
  'rel',
  'reversed',
  'rowspan',
  'span',
  'src',
  'srcset',
  'start',
  'style',
  'target',
  'title',
  'type',
  'valign',
  'value',
  'width',
  'data-attachment-citation',
  'data-md-details',
  'data-md-lang',
  'data-md-math',
  'data-morvalen-agent-mention',
  'data-morvalen-markdown-image-label',
  'data-morvalen-markdown-image-source',
  'data-skill-name',
]

const config: Config = {
  ALLOWED_TAGS: allowedTags,
  ALLOWED_ATTR: allowedAttributes,
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  // The browser never goes there: images/image-loader.ts decides what it loads.
  ADD_URI_SAFE_ATTR: ['data-morvalen-markdown-image-source'],
}

/** Made when it is first needed, and kept. */
let sanitizer: DOMPurify | undefined

function getMarkdownSanitizer(): DOMPurify | undefined {
  if (sanitizer) return sanitizer
  const created = typeof window === 'undefined' ? undefined : createSanitizer(window)
  if (!created?.isSupported) return undefined
  created.setConfig(config)
  created.addHook('uponSanitizeAttribute', (node, attribute) => {
    if (attribute.attrName !== 'href' || node.nodeName !== 'A') return
    if (isAppLink(attribute.attrValue)) attribute.forceKeepAttr = true
    else attribute.attrValue = withoutFileScheme(attribute.attrValue)
  })
  created.addHook('afterSanitizeAttributes', secureLink)
  created.addHook('uponSanitizeAttribute', (_node, attribute) => {
    const isAllowed = valueTests[attribute.attrName]
    if (isAllowed && !isAllowed(attribute.attrValue)) attribute.keepAttr = false
  })
  created.addHook('afterSanitizeAttributes', settleMedia)
  sanitizer = created
  return sanitizer
}

/** Markup that may be put into the page. Where nothing can clean it, it becomes text. */
export function sanitizeMarkdownHtml(html: string, imageMode: ImageMode = 'label'): string {
  if (isHarmless(html)) return html
  const cleaner = getMarkdownSanitizer()
  if (!cleaner) return escapeHtml(html)
  const clean = cleaner.sanitize(showUnclosed(html))
  return escapeAttributes(imageMode !== 'inline' && clean.includes('<img') ? settleImages(clean) : clean)
}

/** Without its end, browsers take all that follows for a part of it. */
const swallowingTag = /<(iframe|noscript|script|style|template|textarea|title)\b/gi

/** People name such an element in a sentence, or forget to close it: then its beginning is text. */
function showUnclosed(html: string): string {
  const lastEnds = new Map<string, number>()
  return html.replace(swallowingTag, (tag, name: string, start: number) => {
    if (!lastEnds.has(name)) lastEnds.set(name, html.lastIndexOf(`</${name}`))
    return lastEnds.get(name)! > start ? tag : `&lt;${name}`
  })
}

// ---- markup that needs no cleaning

const codeStyles = '(?:(?:background-)?color:var\\(--md-[\\w-]+\\)|font-style:italic|font-weight:bold|text-decoration:underline|;)*'

/** Nearly all that parser and highlighter write. None of these can do anything, wherever it stands. */
const harmlessTag = new RegExp(
  `<(?:/?(?:p|strong|em|del|code|pre|ul|ol|li|blockquote|h[1-6]|hr|br|table|thead|tbody|tr|t[hd]|summary|span)|/(?:a|details)|${[
    'a href="https?://[^"<>]*"(?: title="[^"<>]*")? class="external-link" target="_blank" rel="noopener noreferrer"',
    'ol start="\\d+"',
    't[hd] align="(?:left|center|right)"',
    'input (?:checked="" )?disabled="" type="checkbox"',
    'details data-md-details=""(?: open="")?',
    'code class="language-[\\w+#.-]+"',
    'span data-md-math="(?:inline|display)"',
    `pre(?: data-md-lang="[\\w+#.-]+")?(?: class="[\\w -]*")?(?: style="${codeStyles}")?`,
    `span(?: class="line")?(?: style="${codeStyles}")?`,
  ].join('|')})>`,
  'y',
)

/** Cleaning reads markup as a page of its own, a hundred times slower than this, and there are thousands of blocks. */
function isHarmless(html: string): boolean {
  for (let start = html.indexOf('<'); start >= 0; start = html.indexOf('<', start + 1)) {
    harmlessTag.lastIndex = start
    if (!harmlessTag.test(html)) return false
  }
  return true
}

// ---- attributes

/** The styles of classes are the page's own, so a text may only name what is meant for texts. */
const valueTests: Record<string, (value: string) => boolean> = {
  class: (value) => value.split(/\s+/).every((name) => /^(?:|external-link|line|shiki|morvalen-md|language-[\w+#.-]+)$/.test(name)),
  srcset: (value) => value.split(',').every((candidate) => !isExternalSource(candidate.trim().split(/\s+/)[0] ?? '')),
  style: (value) => value.split(';').every((declaration) => codeStyle.test(declaration.trim())),
}

/** What highlighted code consists of. */
const codeStyle = /^(?:|(?:background-)?color:\s*var\(--md-[\w-]+\)|font-style:\s*italic|font-weight:\s*bold|text-decoration:\s*underline)$/

/** Such addresses act in the page or show what lies on the computer. */
const refusedSchemes = /^(?:javascript|vbscript|livescript|data|blob|file|filesystem|about|view-source|chrome|resource|jar):/i

/** Programs that are started with such an address take what begins so for one of their options. */
const optionInDisguise = /^[^:]+:\/+(?:-|%2d)|@(?:-|%2d)/i

/** An address of another application, "editor://open"; before it opens, the person is asked (ui/external-link.ts). */
export function isAppLink(address: string): boolean {
  if (!/^[a-z][a-z0-9+.-]*:\/\//i.test(address) || /^(?:https?|ftp):/i.test(address)) return false
  return !refusedSchemes.test(address) && !optionInDisguise.test(address)
}

/**
 * "file:///x", "C:/x" and "package.json:3" as addresses without a scheme, or what looks like one. The application opens links to
 * files itself (links/file-reference-links.ts); to the browser they lead nowhere.
 */
function withoutFileScheme(address: string): string {
  const path = address.replace(/^file:\/\/(?=\/(?!\/|\\))/i, '')
  if (/^[a-z]:(?:\/|\\|%5c)/i.test(path)) return `/${path}`
  return /^(?!(?:tel|sms|callto|localhost):)[\w@.+%-]+:\d+(?:[:-]\d+)?$/i.test(path) ? `./${path}` : path
}

// ---- elements

function secureLink(node: Element): void {
  if (node.nodeName !== 'A') return
  const address = node.getAttribute('href')
  // Without it the page itself would go there, and the application with it.
  if (address && !address.startsWith('#')) node.setAttribute('target', '_blank')
  if (node.getAttribute('target') === '_blank') node.setAttribute('rel', 'noopener noreferrer')
}

function settleMedia(node: Element): void {
  if (node.nodeName === 'INPUT') settleInput(node)
  if (node.nodeName === 'VIDEO') settleVideo(node)
  if (node.nodeName === 'IMG') reserveSpace(node)
}

function settleInput(input: Element): void {
  if (input.getAttribute('type')?.toLowerCase() === 'checkbox') input.setAttribute('disabled', '')
  else input.remove()
}

/** A video on the web is not fetched before the person starts it. */
function settleVideo(video: Element): void {
  const sources = [video, ...video.querySelectorAll('source')].map((element) => element.getAttribute('src') ?? '')
  video.setAttribute('controls', '')
  video.setAttribute('preload', sources.some(isExternalSource) ? 'none' : 'metadata')
}

/** The text below an image should not jump when it has loaded. */
function reserveSpace(image: Element): void {
  const [width, height] = ['width', 'height'].map((name) => image.getAttribute(name)?.trim() ?? '')
  if (!height || !/^\d+$/.test(height)) return
  const hasBoth = width && /^\d+$/.test(width) && Number(height) > 0
  image.setAttribute('style', hasBoth ? `aspect-ratio:${width}/${height}` : `height:${height}px`)
}

function settleImages(html: string): string {
  const template = document.createElement('template')
  template.innerHTML = html
  labelExternalImages(template.content)
  withholdFiles(template.content)
  return template.innerHTML
}

/** What the parser could not see: images written as HTML, and addresses written with character names. */
function labelExternalImages(content: DocumentFragment): void {
  for (const image of content.querySelectorAll('img')) {
    const source = image.getAttribute('src') ?? ''
    if (!isExternalSource(source)) continue
    const label = document.createElement('template')
    label.innerHTML = renderImageLabel({ href: source, text: image.alt, title: image.title || null }, image.closest('a') !== null)
    image.replaceWith(label.content)
  }
}

/**
 * The browser would look for files at the address of the application, which has none. Whoever shows a document knows where they lie
 * and loads them from there.
 */
function withholdFiles(content: DocumentFragment): void {
  for (const name of ['src', 'srcset']) {
    for (const element of content.querySelectorAll(`img[${name}], picture > source[${name}]`)) {
      const source = element.getAttribute(name) ?? ''
      if (/^\s*[a-z][a-z\d+.-]*:/i.test(source)) continue
      element.setAttribute(`data-file-${name}`, source)
      element.removeAttribute(name)
    }
  }
}
