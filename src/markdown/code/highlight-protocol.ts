import type { ThemeRegistration } from 'shiki/core'
import type { HighlightedLines } from './highlighted-lines'

// What the page and its highlighting worker say to each other. Every request but `init` has a number that its answer repeats.

/** Of one kind of text in a line: how many UTF-16 code units, the colour (or an empty text) and the font style. */
export type TokenRun = [length: number, color: string, fontStyle: number]

/** The bits of a token's font style. */
export const fontStyles = { italic: 1, bold: 2, underline: 4 } as const

export type HighlightRequest =
  | {
      type: 'highlight'
      id: number
      code: string
      lang: string
      /** Leave the incremental highlighter out: what it makes has to look the same. */ fullPass?: boolean
    }
  | { type: 'highlightFrom'; id: number; code: string; lang: string; /** The first line wanted, counted from 0. */ fromLine: number }
  | {
      type: 'highlightTokens'
      id: number
      code: string
      lang: string
      themeName: string
      /** Needed once for each name. */
      theme?: ThemeRegistration
    }
  | { type: 'highlightLines'; id: number; code: string; lang: string }

export type HighlightAnswer =
  | { type: 'highlight'; id: number; html: string }
  | ({ type: 'highlightFrom'; id: number; fromLine: number } & HighlightedLines)
  | { type: 'highlightTokens'; id: number; lines: TokenRun[][] }
  | { type: 'highlightLines'; id: number; lines: string[] }
  | { type: 'error'; id: number; message: string }

export type HighlightWorkerMessage = { type: 'init' } | HighlightRequest | HighlightAnswer

/** Longer code is highlighted as a whole each time, in UTF-16 code units. */
export const longestIncrementalCode = 256 * 1024
