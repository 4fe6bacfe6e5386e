import { isVSCodeWebView } from '../runtime/platform'
import { ThemeCssGenerator } from './css-variables'
import type { ExpandedTheme } from './theme-definition'

const generator = new ThemeCssGenerator()
let hasTheme = false

/** Draws the whole page in this theme. Answers what takes back the preparation. */
export function applyTheme(theme: ExpandedTheme): () => void {
  const { variant } = theme.metadata
  const { background } = theme.colors.surface
  const root = document.documentElement
  // With the first theme nothing is there yet that could fade.
  const resumeTransitions = hasTheme ? pauseTransitions() : () => {}
  hasTheme = true

  generator.apply(theme)
  root.classList.toggle('vscode-runtime', isVSCodeWebView())
  root.style.colorScheme = variant
  document.body.style.backgroundColor = background
  // What the page's first script painted would stay around the body, in the colour of the theme before.
  root.style.backgroundColor = ''
  setThemeColor('meta[name="theme-color"]', background)
  setThemeColor(`meta[name="theme-color"][media="(prefers-color-scheme: ${variant})"]`, background, variant)
  return resumeTransitions
}

/**
 * Every colour changes in the same frame: without this, each button and row would fade at its own pace. Transitions come
 * back a moment later, because the browser then looks at every element once more.
 */
function pauseTransitions(): () => void {
  const { classList } = document.documentElement
  classList.add('mv-theme-change')
  const resume = () => classList.remove('mv-theme-change')
  const timer = setTimeout(resume, 250)
  return () => {
    clearTimeout(timer)
    resume()
  }
}

/** The colour that browsers and phones give to what surrounds the page. */
function setThemeColor(selector: string, color: string, variant?: string): void {
  let meta = document.head.querySelector(selector)
  if (!meta) {
    meta = document.createElement('meta')
    meta.setAttribute('name', 'theme-color')
    if (variant) meta.setAttribute('media', `(prefers-color-scheme: ${variant})`)
    document.head.append(meta)
  }
  meta.setAttribute('content', color)
}
