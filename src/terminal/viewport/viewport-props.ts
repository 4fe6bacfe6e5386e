import type { TerminalPalette } from './terminal-palette'

/** A piece of a tab's output. */
export type OutputChunk = {
  id: number
  data: string
  /** `data` without what would be answered again when it is replayed; only where they differ. */
  replayData?: string
  /** The grid at which a whole screen was recorded. */
  size?: { cols: number; rows: number }
}

export type TerminalViewportProps = {
  /** Which tab is shown. */
  sessionKey: string
  chunks: readonly OutputChunk[]
  /** Keys, pastes, mouse reports and answers of the terminal, for the tab's shell. */
  onInput: (text: string) => void
  /** First with the size that is guessed before the fonts are there. */
  onResize: (cols: number, rows: number) => void
  theme: TerminalPalette
  /** The id of the chosen code font, whose files are waited for. */
  monoFont: string
  fontFamily: string
  fontSize: number
  /** The menu offers it for the selected text, or for the last output. */
  onAddToChat?: () => void
  /** A finger scrolls, and selects after a long press. */
  enableTouchScroll?: boolean
  /** Shows the keys that a keyboard on the screen lacks. */
  hasQuickKeys?: boolean
  isVisible?: boolean
}

export type TerminalViewportHandle = {
  /** At once, also while the terminal is still being made: what is typed meanwhile is kept for it. */
  focus: () => void
  /**
   * The selected text, else the last command with what it has written; with its first and last row, counted from 1 at the top of
   * the scrollback. Nothing is selected afterwards.
   */
  takeOutput: () => { text: string; startLine: number; endLine: number } | null
}
