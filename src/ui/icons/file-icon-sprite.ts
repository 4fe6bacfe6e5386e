let isAsked = false

/** Puts the symbols of all file icons into the page, once. Icons that were drawn before they came paint by themselves. */
export function ensureFileIconSprite(): void {
  if (isAsked || typeof document === 'undefined') return
  isAsked = true
  import('virtual:file-icon-symbols').then(
    ({ fileIconSymbols }) => {
      const sprite = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
      sprite.setAttribute('aria-hidden', 'true')
      // Gradients of a sprite that is not displayed paint nothing.
      sprite.style.cssText = 'position:absolute;width:0;height:0;overflow:hidden'
      sprite.innerHTML = fileIconSymbols
      document.body.append(sprite)
    },
    () => {
      isAsked = false
    },
  )
}
