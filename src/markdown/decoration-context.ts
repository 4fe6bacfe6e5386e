// What decorating a rendered text takes beside its elements: the words on the buttons, what the person prefers, and the ways out.

export type MarkdownLabels = {
  copy: string
  copied: string
  enableCodeWrap: string
  disableCodeWrap: string
  enableTableWrap: string
  disableTableWrap: string
  copyTable: string
  downloadTable: string
  copyDiagram: string
  downloadDiagram: string
  zoomInDiagram: string
  zoomOutDiagram: string
  resetDiagramView: string
  /** Of the box before a task, which is ticked or not. */
  taskDone: string
  previewLabel: string
  previewTitle: string
}

/** A drawing, or the same as text; neither when the source is no diagram. */
export type RenderedDiagram = { svg?: string; ascii?: string }

/** How selected text is copied: as the markdown it came from, or as it reads. */
export type CopyFormat = 'markdown' | 'plain'

export type MarkdownDecorationContext = {
  labels: MarkdownLabels
  codeBlockLineWrap: boolean
  onToggleCodeBlockLineWrap(): void
  tableCellWrap: boolean
  onToggleTableCellWrap(): void
  /** Null while it is being drawn. */
  renderMermaid(source: string): RenderedDiagram | null
  /** Another text when diagrams would be drawn otherwise. */
  diagramLook: string
  /** Present where pages of this machine can be shown inside the application. */
  onPreviewLoopback?(url: string): void
  getCopyFormat?(): CopyFormat
}
