import { EditorView } from '@codemirror/view'

const measuring = {
  read: ({ contentDOM, scrollDOM }: EditorView) => contentDOM.offsetHeight > scrollDOM.clientHeight + 1,
  write: (overflows: boolean, { scrollDOM }: EditorView) => void scrollDOM.toggleAttribute('data-overflows', overflows),
}

/** Tells the style sheet whether the text is higher than its box, before the frame in which that changes is painted. */
export const markOverflow = EditorView.updateListener.of(({ view, geometryChanged }) => {
  if (geometryChanged) view.requestMeasure(measuring)
})
