/*
 * Gives an editor code folding, with the fold keys and a margin column of icon markers. A press in
 * that column belongs to the marker or goes on to the text beside it.
 */
import { codeFolding, foldGutter, foldKeymap } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { keymap } from '@codemirror/view'
import { ensureIconSymbol } from '../../../ui/icons/icon-sprite'
import '../view.css'
import { pressBesideText } from './press-beside-text'

const isOnMarker = ({ target }: Event) => target instanceof Element && target.closest('.mv-fold-marker') !== null

const markers = foldGutter({
  markerDOM: createFoldMarker,
  domEventHandlers: {
    // True means handled. On a marker the press ends here and the click folds; elsewhere it is
    // sent to the text.
    mousedown: (view, line, event) => isOnMarker(event) || pressBesideText(view, line, event),
    // Whoever selects lines by drawing along them folds none where they let go.
    click: (_view, _line, event) => !isOnMarker(event),
  },
})

export const folding: Extension = [codeFolding(), markers, keymap.of(foldKeymap)]

function createFoldMarker(isOpen: boolean): HTMLElement {
  const icon = isOpen ? 'arrow-down-s' : 'arrow-right-s'
  // The svg refers to the symbol by its id, so it is asked for first.
  ensureIconSymbol(icon)
  const marker = document.createElement('span')
  marker.className = 'mv-fold-marker'
  marker.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><use href="#mv-${icon}"/></svg>`
  return marker
}
