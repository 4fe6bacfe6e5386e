import answerScript from './page-answers.js?raw'
import bridgeScript from './page-bridge.js?raw'
import type { HtmlRenderThemeSpec } from './page-theme'

export type HtmlRenderAnswerState = {
  /** The page may send an answer now. */
  waiting: boolean
  answer: unknown
}

export const notWaiting: HtmlRenderAnswerState = { waiting: false, answer: null }

/** Plain elements look at home. In a layer, so that every rule of the page wins. */
const baseStyles = `@layer morvalen{
*,::before,::after{box-sizing:border-box}
html{font-size:var(--mv-rem);background:var(--background);color:var(--foreground);scrollbar-width:thin}
body{margin:0;padding:1rem;font:.875rem/1.5 var(--font-sans);overflow-wrap:break-word}
body>:nth-child(1 of :not(script,style)){margin-top:0}body>:nth-last-child(1 of :not(script,style)){margin-bottom:0}
h1,h2,h3{font-weight:600;line-height:1.3}h1{font-size:1.25rem}h2{font-size:1rem}h3{font-size:.875rem}
a{color:var(--info)}img,video{max-width:100%}code,pre{font-family:var(--font-mono)}
pre{padding:.75rem;border-radius:var(--radius);background:var(--code-background);color:var(--code-foreground);overflow:auto}
table{border-collapse:collapse}th,td{padding:.25rem .75rem;border-bottom:1px solid var(--border);text-align:start}
button,input,select,textarea{font:inherit;accent-color:var(--primary)}
button{padding:.25rem .75rem;border:1px solid var(--mv-button-border);border-radius:var(--radius);color:var(--mv-button-text);
font-weight:500;background:var(--mv-button-sheen),var(--mv-button-bg);box-shadow:var(--mv-button-shadow)}
button:enabled:hover{background-color:var(--mv-button-hover)}button:enabled:active{background-color:var(--mv-button-active)}
button:disabled{opacity:.5}::selection{background:var(--mv-selection);color:var(--mv-selection-foreground)}}`

export function buildThemeStyleText({ appearance, variables }: HtmlRenderThemeSpec): string {
  const declarations = Object.entries(variables)
    .filter(([name]) => /^--[a-z0-9-]+$/.test(name))
    .map(([name, value]) => `${name}:${String(value).replace(/[;{}<>]/g, '')};`)
  return `:root{color-scheme:${appearance === 'light' ? 'light' : 'dark'};${declarations.join('')}}${baseStyles}`
}

type DocumentOptions = {
  /** Scrolling past its end moves nothing around it. */
  contained?: boolean
  answerState?: HtmlRenderAnswerState
}

/** The agent's page with the theme and our two scripts at the very start of its head. */
export function buildHtmlRenderDocument(html: string, theme: HtmlRenderThemeSpec, options: DocumentOptions = {}): string {
  const { contained = false, answerState = notWaiting } = options
  const markup = blankOutText(html)
  const block = [
    !/<meta\b[^<>]*charset/i.test(markup.slice(0, 4096)) && '<meta charset="utf-8">',
    !/<meta\b[^<>]*\sname\s*=\s*["']?viewport\b/i.test(markup) && '<meta name="viewport" content="width=device-width, initial-scale=1">',
    `<style id="mv-html-render-theme">${buildThemeStyleText(theme)}</style>`,
    contained && '<style>html{overscroll-behavior:none}</style>',
    `<script>(()=>{${bridgeScript}})()</script>`,
    `<script type="application/json" id="mv-html-render-answer">${JSON.stringify(answerState).replaceAll('<', '\\u003c')}</script>`,
    `<script>(()=>{${answerScript}})()</script>`,
  ]
    .filter(Boolean)
    .join('')

  const behind = (tag: RegExp, text: string) => {
    const found = tag.exec(markup)
    return found && html.slice(0, found.index + found[0].length) + text + html.slice(found.index + found[0].length)
  }
  const head = `<head>${block}</head>`
  return (
    behind(/<head(?:\s[^<>]*)?>/i, block) ??
    behind(/<html(?:\s[^<>]*)?>/i, head) ??
    behind(/^\s*<!doctype[^>]*>/i, head) ??
    `<!doctype html>${head}${html}`
  )
}

/** As in public/page-host.html. */
const nothingLoads =
  "default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval'; style-src 'unsafe-inline'; img-src data: blob:; " +
  "media-src data: blob:; font-src data:; form-action 'none'; base-uri 'none'"

/** The page as a file. No host stands around it there, so it carries the policy itself, ahead of anything the agent wrote. */
export function buildStandaloneDocument(html: string, theme: HtmlRenderThemeSpec): string {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${nothingLoads}">`
  return `<!doctype html><meta charset="utf-8">${policy}${buildHtmlRenderDocument(html, theme)}`
}

/** A tag in a comment or a script is none. The places of all other characters stay. */
function blankOutText(html: string): string {
  return html.replace(/<!--.*?(?:-->|$)|<(script|style|textarea|title)\b.*?(?:<\/\1|$)/gis, (text) => ' '.repeat(text.length))
}
