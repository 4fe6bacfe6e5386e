/*
 * Measures the line number gutter in CodeMirror's read phase and writes its width to the editor's
 * parent as a CSS variable, which what lies beside the editor can use.
 */
import type { EditorView } from '@codemirror/view'

const variable = '--mv-editor-gutter-width'

const measuring = {
  key: variable,
  read({ dom }: EditorView): number | null {
    const gutter = dom.querySelector<HTMLElement>('.cm-gutters')
    if (!gutter) return 0
    // Hidden or out of the page it has no width to measure; null keeps the last one.
    return gutter.offsetParent ? gutter.getBoundingClientRect().width : null
  },
  write(width: number | null, { dom }: EditorView): void {
    const style = dom.parentElement?.style
    if (style && width !== null && style.getPropertyValue(variable) !== `${width}px`) style.setProperty(variable, `${width}px`)
  },
}

/** Tells those who lay something over the text where it begins. */
export function publishGutterWidth(view: EditorView): void {
  view.requestMeasure(measuring)
}
