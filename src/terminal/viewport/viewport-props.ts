import type { TerminalCanvas } from '../canvas/terminal-canvas'
import type { TerminalPalette } from './terminal-palette'

/** Where the output of a terminal is written to be seen. */
export type TerminalScreen = Pick<TerminalCanvas, 'write' | 'resetAndWrite' | 'readPlace' | 'returnTo'>

export type TerminalViewportProps = {
  /** Which tab is shown. */
  sessionKey: string
  /** Called once the terminal can show something; with null when it no longer can. */
  onScreen: (screen: TerminalScreen | null) => void
  /** Keys, pastes, mouse reports and answers of the terminal, for the tab's shell. */
  onInput: (text: string) => void
  /** First with the size that is guessed before the fonts are there. */
  onResize: (cols: number, rows: number) => void
  theme: TerminalPalette
  /** The id of the chosen code font, whose files are waited for. */
  monoFont: string
  fontFamily: string
  fontSize: number
  onOpenLink: (link: string) => void
  /** Empties the scrollback. The menu offers it. */
  onClear?: () => void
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
  leave: () => void
  /**
   * The selected text, else the last command with what it has written; with its first and last row, counted from 1 at the top of
   * the scrollback. Nothing is selected afterwards.
   */
  takeOutput: () => { text: string; startLine: number; endLine: number } | null
}
