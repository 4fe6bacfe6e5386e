/*
 * Shows code in a div whose content is set by effects and not by React. A layout effect fills it
 * before the browser paints, with highlighted markup if that is at hand and plain text otherwise.
 * In the second case a later effect requests the markup and swaps it in. Whoever replaces the
 * content must style it again, as the wrapping sits on the `pre` inside.
 */
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useThemeSystem } from '../../theme/theme-system'
import { mergeClassNames } from '../../ui/class-names'
import { peekHighlight, requestHighlight } from './highlight-client'
import { markdownSyntaxVariables } from './syntax-variables'

export type CodeBlockProps = {
  code: string
  /** In any letter case. Code without a language is plain text. */
  language?: string
  className?: string
  /** Long lines go on in the next row. */
  wrap?: boolean
}

/** Highlighted code: plain at first, and in colours as soon as they are there. */
export function CodeBlock({ code, language = 'text', className, wrap = false }: CodeBlockProps) {
  const container = useRef<HTMLDivElement>(null)
  const { currentTheme } = useThemeSystem()
  const colors = useMemo(() => markdownSyntaxVariables(currentTheme), [currentTheme])
  const name = language.toLowerCase()

  useLayoutEffect(() => {
    if (!container.current) return
    const highlighted = peekHighlight(code, name)
    if (highlighted) container.current.innerHTML = highlighted
    else showPlainCode(container.current, code)
    styleBlock(container.current, wrap)
  }, [code, name, wrap])

  useEffect(() => {
    // The layout effect has shown these colours already.
    if (peekHighlight(code, name)) return
    let isWanted = true
    void requestHighlight(code, name).then((highlighted) => {
      // An answer for earlier code may come late, when the cleanup has cleared `isWanted`; it must
      // not overwrite the newer code. Null leaves the plain text standing.
      if (!isWanted || !container.current || highlighted === null) return
      container.current.innerHTML = highlighted
      styleBlock(container.current, wrap)
    })
    return () => {
      isWanted = false
    }
  }, [code, name, wrap])

  return (
    <div
      ref={container}
      dir="ltr"
      // Without a mouse, long lines are read with the arrow keys.
      tabIndex={wrap ? undefined : 0}
      className={mergeClassNames(
        'mv-surface-code overflow-x-auto overscroll-x-contain bg-code-background font-mono text-code text-code-foreground',
        className,
      )}
      style={colors}
    />
  )
}

function showPlainCode(container: HTMLElement, text: string): void {
  const code = document.createElement('code')
  // Set as text, so that tags within the code are shown and not parsed.
  code.textContent = text
  const pre = document.createElement('pre')
  pre.append(code)
  container.replaceChildren(pre)
}

function styleBlock(container: HTMLElement, wrap: boolean): void {
  const pre = container.querySelector('pre')
  if (!pre) return
  const breaking = wrap ? { whiteSpace: 'pre-wrap', wordBreak: 'break-word', overflowWrap: 'break-word' } : { whiteSpace: 'pre' }
  Object.assign(pre.style, { margin: '0', background: 'transparent', ...breaking })
}
