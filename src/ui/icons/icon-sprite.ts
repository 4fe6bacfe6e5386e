import { iconMarkup } from 'virtual:icon-markup'
import { drawnIcons } from './drawn-icons'
import type { iconNames } from './icon-names'
import { lateModule } from '../late-module'
import '../widgets.css'

export type IconName = (typeof iconNames)[number] | keyof typeof drawnIcons

const markupOf = (name: string): string | undefined => drawnIcons[name as keyof typeof drawnIcons] ?? iconMarkup[name]
const otherIcons = lateModule(() => import('../other-texts-and-icons'))

const svgNamespace = 'http://www.w3.org/2000/svg'
const spriteId = 'morvalen-icon-sprite'

let hasAll = false

/** Puts every icon into the page once, hidden, for markup that refers to the symbol `mv-` and an icon's name. */
export function ensureIconSprite(): void {
  if (hasAll || typeof document === 'undefined' || !document.body) return
  const addAll = () => addSymbols(Object.keys({ ...iconMarkup, ...drawnIcons }))
  addAll()
  void otherIcons.load().then(addAll)
  hasAll = true
}

/** The same for one icon: the first screen needs few of them. */
export function ensureIconSymbol(name: IconName): void {
  if (typeof document === 'undefined' || !document.body) return
  // An icon that is known only by a stored name may not have been loaded yet.
  if (markupOf(name)) addSymbols([name])
  else void otherIcons.load().then(() => addSymbols([name]))
}

function addSymbols(names: string[]): void {
  const missing = names.filter((name) => markupOf(name) && !document.getElementById(`mv-${name}`))
  if (missing.length === 0) return
  const symbols = missing.map((name) => `<symbol id="mv-${name}" viewBox="0 0 24 24">${markupOf(name)}</symbol>`)
  findSprite().insertAdjacentHTML('beforeend', symbols.join(''))
}

function findSprite(): Element {
  const known = document.getElementById(spriteId)
  if (known) return known
  const sprite = document.createElementNS(svgNamespace, 'svg')
  sprite.id = spriteId
  sprite.setAttribute('aria-hidden', 'true')
  sprite.style.display = 'none'
  document.body.prepend(sprite)
  return sprite
}
