/** What a text asks to be shown large. The transcript opens it in its viewer. */
export type MarkdownPopupRequest = {
  open: true
  title: string
  content: ''
  metadata: { tool: 'markdown-image-preview' | 'mermaid-preview'; filename: string }
  image?: { url: string; filename: string; gallery: { url: string; filename: string }[]; index: number }
  mermaid?: { url: string; source: string; filename: string }
}

export type ShowPopup = (request: MarkdownPopupRequest) => void
