/*
 * Measures the widths of the gutter and the vertical scrollbar and sets them as pixel values in
 * CSS variables on the editor's parent element. CodeMirror runs the reading and the writing in its
 * own measure phase, so layout isn't forced in between.
 */
import type { EditorView } from '@codemirror/view'

const variables = { gutter: '--mv-editor-gutter-width', scrollbar: '--mv-editor-scrollbar-width' }
type Widths = Record<keyof typeof variables, number>

const measuring = {
  key: variables.gutter,
  read({ dom, scrollDOM }: EditorView): Widths | null {
    const gutter = dom.querySelector<HTMLElement>('.cm-gutters')
    // A hidden gutter would measure 0; null makes `write` keep the last widths instead.
    if (gutter && !gutter.offsetParent) return null
    return { gutter: gutter?.getBoundingClientRect().width ?? 0, scrollbar: scrollDOM.offsetWidth - scrollDOM.clientWidth }
  },
  write(widths: Widths | null, { dom }: EditorView): void {
    const style = dom.parentElement?.style
    if (!style || !widths) return
    for (const side of ['gutter', 'scrollbar'] as const) {
      const [variable, width] = [variables[side], `${widths[side]}px`]
      if (style.getPropertyValue(variable) !== width) style.setProperty(variable, width)
    }
  },
}

/** Tells those who lay something over the text where it begins and ends. */
export function publishTextEdges(view: EditorView): void {
  view.requestMeasure(measuring)
}
