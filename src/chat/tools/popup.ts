import type { ToolInput } from '../../runtime/opencode/records'

export type PopupImage = { url: string; mimeType?: string; filename?: string; size?: number }

/** What the chat shows large: an image, a diagram, or the output of a tool. */
export type ToolOutputPopup = {
  open: boolean
  title: string
  /** Empty for images and diagrams. */
  content: string
  language?: string
  metadata?: { tool?: string; input?: ToolInput; filename?: string; mime?: string; size?: number }
  /** `index`: the image of the gallery to begin with. */
  image?: PopupImage & { gallery?: PopupImage[]; index?: number }
  /** Without `source` it is read from `url`. */
  mermaid?: { url: string; source?: string; filename?: string }
}

export type ShowToolPopup = (popup: ToolOutputPopup) => void
