import { iconMarkup } from 'virtual:icon-markup'
import { drawnIcons } from './drawn-icons'
import type { iconNames } from './icon-names'
import './widgets.css'

export type IconName = (typeof iconNames)[number] | keyof typeof drawnIcons

const icons: Readonly<Record<string, string>> = { ...iconMarkup, ...drawnIcons }

const svgNamespace = 'http://www.w3.org/2000/svg'
const spriteId = 'morvalen-icon-sprite'

let isSpriteReady = false

/** Puts every icon into the page once, hidden. Whatever draws one refers to the symbol `mv-` and its name. */
export function ensureIconSprite(): void {
  if (isSpriteReady || typeof document === 'undefined' || !document.body) return
  if (!document.getElementById(spriteId)) {
    const sprite = document.createElementNS(svgNamespace, 'svg')
    sprite.id = spriteId
    sprite.setAttribute('aria-hidden', 'true')
    sprite.style.display = 'none'
    sprite.innerHTML = Object.entries(icons).map(([name, markup]) => symbolMarkup(name, markup)).join('')
    document.body.prepend(sprite)
  }
  isSpriteReady = true
}

/** Adds the icon to a sprite that an older script of the page has made without it. */
export function ensureIconSymbol(name: IconName): void {
  if (typeof document === 'undefined') return
  ensureIconSprite()
  if (document.getElementById(`mv-${name}`)) return
  const markup = icons[name]
  if (markup) document.getElementById(spriteId)?.insertAdjacentHTML('beforeend', symbolMarkup(name, markup))
}

function symbolMarkup(name: string, markup: string): string {
  return `<symbol id="mv-${name}" viewBox="0 0 24 24">${markup}</symbol>`
}
