import createSanitizer, { type DOMPurify } from 'dompurify'

// Formulas and diagrams are drawn by libraries from what a text says. What they draw needs styles, MathML and SVG, which no
// other markup may have; it needs no links, no styles for the page and nothing that loads.

let sanitizer: DOMPurify | undefined

export function sanitizeDrawing(markup: string): string {
  sanitizer ??= createDrawingSanitizer()
  return sanitizer.sanitize(markup, {
    USE_PROFILES: { html: true, mathMl: true, svg: true },
    ADD_TAGS: ['semantics', 'annotation'],
    ADD_ATTR: ['encoding'],
    FORBID_TAGS: [
      'style',
      'a',
      'img',
      'image',
      'video',
      'audio',
      'source',
      'picture',
      'form',
      'input',
      'button',
      'textarea',
      'select',
      'use',
      'feImage',
    ],
    FORBID_ATTR: ['href', 'xlink:href', 'src', 'srcset', 'background', 'poster', 'action'],
  })
}

function createDrawingSanitizer(): DOMPurify {
  const created = createSanitizer(window)
  created.addHook('uponSanitizeAttribute', (_node, attribute) => {
    // A colour or a filter may be an address too. Within the drawing is as far as one may lead.
    if (/url\(\s*(?!["']?#)|image-set|image\(|@import|\\/i.test(attribute.attrValue) && isStyling(attribute.attrName))
      attribute.keepAttr = false
  })
  return created
}

const stylingNames = new Set([
  'style',
  'fill',
  'stroke',
  'filter',
  'mask',
  'clip-path',
  'cursor',
  'marker-start',
  'marker-mid',
  'marker-end',
])

function isStyling(name: string): boolean {
  return stylingNames.has(name.toLowerCase())
}
