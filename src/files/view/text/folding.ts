import { codeFolding, foldGutter, foldKeymap } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { keymap } from '@codemirror/view'
import { ensureIconSymbol } from '../../../ui/icons/icon-sprite'
import '../view.css'

export const folding: Extension = [codeFolding(), foldGutter({ markerDOM: createFoldMarker }), keymap.of(foldKeymap)]

function createFoldMarker(isOpen: boolean): HTMLElement {
  const icon = isOpen ? 'arrow-down-s' : 'arrow-right-s'
  ensureIconSymbol(icon)
  const marker = document.createElement('span')
  marker.className = 'mv-fold-marker'
  marker.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><use href="#mv-${icon}"/></svg>`
  return marker
}
