import { createHighlighterCore, hastToHtml, type HighlighterCore, type RegexEngine, type ThemedToken } from 'shiki/core'
import { loadGrammars, resolveHighlightLanguage } from './highlight-languages'
import { fontStyles, type HighlightAnswer, type HighlightRequest } from './highlight-protocol'
import { type HighlightedLines, splitHighlightedHtml } from './highlighted-lines'
import { createIncrementalHighlighter, type IncrementalHighlighter } from './incremental-highlighter'
import { createVariableTheme, variableThemeName } from './variable-theme'

// What the highlighting worker does, apart from being a worker: one request after the other, and an answer to each.

type Tools = { highlighter: HighlighterCore; incremental: IncrementalHighlighter }

/**
 * How long one line may take, in ms; the rest of it stays plain. The first lines of a language compile its grammar too, which
 * takes a phone a while, and the page ends a worker that takes longer still.
 */
const tokenizeTimeLimit = 5_000

// With nothing on the `pre` but its class, the markup is of the kind that needs no cleaning (sanitize.ts).
const look = { theme: variableThemeName, tabindex: false, rootStyle: false, tokenizeTimeLimit } as const

export function createHighlightService(loadEngine: () => Promise<RegexEngine>, answer: (message: HighlightAnswer) => void) {
  let tools: Promise<Tools> | null = null
  let last = Promise.resolve()

  /** Made once. When that fails, the next request tries again. */
  function prepare(): Promise<Tools> {
    tools ??= createTools(loadEngine).catch((error: unknown) => {
      tools = null
      throw error
    })
    return tools
  }

  async function handle(request: HighlightRequest): Promise<void> {
    try {
      answer(await highlight(await prepare(), request))
    } catch (error) {
      answer({ type: 'error', id: request.id, message: error instanceof Error ? error.message : String(error) })
    }
  }

  return function receive(message: { type: 'init' } | HighlightRequest): void {
    if (message.type === 'init') {
      prepare().catch(() => {})
      return
    }
    // Grammars are used in turn, but they come over the line together.
    loadGrammars(message.lang)?.catch(() => {})
    last = last.then(() => handle(message))
  }
}

async function createTools(loadEngine: () => Promise<RegexEngine>): Promise<Tools> {
  const highlighter = await createHighlighterCore({ engine: await loadEngine(), themes: [createVariableTheme()] })
  const incremental = createIncrementalHighlighter({
    render(code, lang, grammarState) {
      const tree = highlighter.codeToHast(code, { ...look, lang, grammarState })
      return { html: hastToHtml(tree), grammarState: highlighter.getLastGrammarState(tree) }
    },
  })
  return { highlighter, incremental }
}

async function highlight(tools: Tools, request: HighlightRequest): Promise<HighlightAnswer> {
  const { highlighter, incremental } = tools
  const { type, id } = request
  const code = withPlainLineEnds(request.code)
  if (type === 'highlightTokens' && request.theme && !highlighter.getLoadedThemes().includes(request.themeName)) {
    await highlighter.loadTheme(request.theme)
  }
  const lang = await resolveLanguage(tools, request.lang)
  switch (type) {
    case 'highlight': {
      const html = request.fullPass ? null : incremental.highlight(code, lang)
      return { type, id, html: html ?? highlighter.codeToHtml(code, { ...look, lang }) }
    }
    case 'highlightFrom': {
      const { fromLine } = request
      const highlighted = incremental.highlightLines(code, lang, fromLine) ?? highlightFully(highlighter, code, lang, fromLine)
      return { type, id, fromLine, ...highlighted }
    }
    case 'highlightTokens': {
      const lines = highlighter.codeToTokensBase(code, { lang, theme: request.themeName, tokenizeTimeLimit })
      return { type, id, lines: lines.map((tokens) => tokens.map((token) => [token.content.length, token.color ?? '', styleOf(token)])) }
    }
    default: {
      const lines = highlighter.codeToTokensBase(code, { lang, theme: variableThemeName, tokenizeTimeLimit })
      return { type: 'highlightLines', id, lines: lines.map((tokens) => tokens.map(tokenHtml).join('')) }
    }
  }
}

/** In markup a carriage return would begin one more line. Code that is still growing may end between the two characters. */
function withPlainLineEnds(code: string): string {
  return code.includes('\r') ? code.replace(/\r(?=\n|$)/g, '') : code
}

/** A new grammar can change those that embed it, and no text goes on from the state of a grammar that is gone. */
async function resolveLanguage({ highlighter, incremental }: Tools, name: string): Promise<string> {
  const known = highlighter.getLoadedLanguages().length
  const lang = await resolveHighlightLanguage(highlighter, name)
  if (highlighter.getLoadedLanguages().length !== known) incremental.reset()
  return lang
}

function highlightFully(highlighter: HighlighterCore, code: string, lang: string, fromLine: number): HighlightedLines {
  const highlighted = splitHighlightedHtml(highlighter.codeToHtml(code, { ...look, lang }))
  if (!highlighted) throw new Error('The highlighter answered markup of an unknown form.')
  return { ...highlighted, lines: highlighted.lines.slice(fromLine) }
}

/** The bits of a font style that the protocol knows; the highlighter has more. */
function styleOf({ fontStyle = 0 }: ThemedToken): number {
  return fontStyle > 0 ? fontStyle & (fontStyles.italic | fontStyles.bold | fontStyles.underline) : 0
}

function tokenHtml(token: ThemedToken): string {
  const fontStyle = styleOf(token)
  const declarations = [
    token.color && `color:${token.color}`,
    fontStyle & fontStyles.italic && 'font-style:italic',
    fontStyle & fontStyles.bold && 'font-weight:bold',
    fontStyle & fontStyles.underline && 'text-decoration:underline',
  ].filter(Boolean)
  const text = token.content.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return declarations.length > 0 ? `<span style="${declarations.join(';')}">${text}</span>` : `<span>${text}</span>`
}
