/*
 * Checks which of three font sizes a zoom command changes, depending on where the focus lies. The
 * focused element is a stub with nothing but `closest`, while the sizes go through the real UI
 * store.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { useUIStore } from '../shell/ui-store'
import { handleZoomCommand } from './zoom'

afterEach(() => vi.unstubAllGlobals())

const sizes = () => {
  const { terminalFontSize, editorFontSize, fontSize } = useUIStore.getState()
  return [terminalFontSize, editorFontSize, fontSize]
}

/** `inside` names the selectors of everything that the focused element lies in. */
function zoom(command: string, ...inside: string[]): number[] {
  // Selector lists are split at a comma with a space, so the code under test has to write them
  // that way.
  const closest = (selector: string) => (selector.split(', ').some((part) => inside.includes(part)) ? {} : null)
  vi.stubGlobal('document', { activeElement: { closest } })
  useUIStore.setState({ terminalFontSize: 20, editorFontSize: 20, fontSize: 120 })
  handleZoomCommand(new CustomEvent('morvalen:zoom', { detail: command }))
  return sizes()
}

// Results are in the order of `sizes`: terminal, editor, interface. Text sizes move by 1, from 20
// to 21, and the interface by 10, from 120 to 130.
test.each<[string, string[], number[]]>([
  ['zoom-in', [], [20, 20, 130]],
  ['zoom-in', ['.cm-editor'], [20, 21, 120]],
  ['zoom-in', ['.cm-editor', '[data-chat-input="true"]'], [20, 20, 130]],
  ['zoom-out', ['[data-terminal-hidden-input="true"]'], [19, 20, 120]],
  ['zoom-reset', ['[data-terminal-hidden-input="true"]'], [14, 20, 120]],
  ['zoom-reset', ['.mv-file-preview'], [20, 13, 120]],
  ['zoom-reset', [], [20, 20, 100]],
  ['zoom-in', ['webview'], [20, 20, 120]],
  ['zoom-twice', [], [20, 20, 120]],
])('%s with the focus in %j', (command, inside, expected) => {
  expect(zoom(command, ...inside)).toEqual(expected)
})

test('never makes the interface vanish', () => {
  vi.stubGlobal('document', { activeElement: null })
  // Thirty steps of 10 would take 300 away. The handler sets no limit itself, so the 50 comes from
  // the store's setter.
  for (let press = 0; press < 30; press += 1) handleZoomCommand(new CustomEvent('morvalen:zoom', { detail: 'zoom-out' }))
  expect(useUIStore.getState().fontSize).toBe(50)
})
