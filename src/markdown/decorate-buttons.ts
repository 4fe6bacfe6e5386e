// The buttons in a rendered text. They are plain elements, because a text is no component: `data-md-action` says what one does,
// and a single listener on the container does it (markdown-interactions.ts).

const svgNamespace = 'http://www.w3.org/2000/svg'

const symbols = {
  copy: 'file-copy',
  check: 'check',
  download: 'download',
  zoomIn: 'add',
  zoomOut: 'subtract',
  fit: 'refresh',
  textWrap: 'text-wrap',
  image: 'file-image',
  disclosure: 'arrow-right-s',
  browser: 'global',
} as const

export type MarkdownIcon = keyof typeof symbols

export function createMarkdownIcon(icon: MarkdownIcon): SVGSVGElement {
  const svg = document.createElementNS(svgNamespace, 'svg')
  svg.setAttribute('class', 'mv-icon')
  svg.setAttribute('viewBox', '0 0 24 24')
  svg.setAttribute('aria-hidden', 'true')
  setMarkdownIcon(svg, icon)
  return svg
}

export function setMarkdownIcon(svg: Element, icon: MarkdownIcon): void {
  const use = document.createElementNS(svgNamespace, 'use')
  use.setAttribute('href', `#mv-${symbols[icon]}`)
  svg.replaceChildren(use)
}

/** A small icon in a line of text. */
export function createSymbol(href: string): SVGSVGElement {
  const svg = document.createElementNS(svgNamespace, 'svg')
  for (const [name, value] of [
    ['width', '1.1em'],
    ['height', '1.1em'],
    ['aria-hidden', 'true'],
    ['focusable', 'false'],
  ] as const) {
    svg.setAttribute(name, value)
  }
  const use = document.createElementNS(svgNamespace, 'use')
  use.setAttribute('href', href)
  svg.append(use)
  return svg
}

export function createActionButton(action: string, label: string, icon: MarkdownIcon): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.setAttribute('data-md-action', action)
  setButtonLabel(button, label)
  button.append(createMarkdownIcon(icon))
  return button
}

/** On a button that is copying, or says that it has. */
export const copyMark = 'data-md-copy'

export function setButtonLabel(button: Element, label: string): void {
  button.setAttribute('title', label)
  button.setAttribute('aria-label', label)
}

/** A wrap button names what a click would do; markdown.css dims it while its state is off. */
export function applyToggleState(button: Element, isOn: boolean, labels: { enable: string; disable: string }): void {
  setButtonLabel(button, isOn ? labels.disable : labels.enable)
  button.setAttribute('aria-pressed', String(isOn))
}
