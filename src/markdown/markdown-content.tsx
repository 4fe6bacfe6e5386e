import { lazy, type ReactNode, Suspense, useState } from 'react'
import { isMobileSurface } from '../runtime/surface'
import { mergeClassNames } from '../ui/class-names'
import type { SimpleMarkdownRenderer, SimpleMarkdownRendererProps } from './markdown-renderer'

// Markdown anywhere outside a growing answer. This file is small and always there; what renders comes when it is first needed.

type RendererModule = { SimpleMarkdownRenderer: typeof SimpleMarkdownRenderer }

let loaded: RendererModule | null = null

const LazyRenderer = lazy(async () => {
  loaded = await import('./markdown-renderer')
  return { default: loaded.SimpleMarkdownRenderer }
})

export type MarkdownContentProps = SimpleMarkdownRendererProps & {
  /** Shown until the renderer is there. */
  fallbackContent?: ReactNode
}

export function MarkdownContent({ fallbackContent, ...props }: MarkdownContentProps) {
  // A text that begins with the renderer at hand never shows a fallback, and none changes its element later.
  const [Renderer] = useState(() => loaded?.SimpleMarkdownRenderer)
  if (Renderer) return <Renderer {...props} />
  return (
    <Suspense fallback={fallbackContent ?? <MarkdownPlainFallback {...props} />}>
      <LazyRenderer {...props} />
    </Suspense>
  )
}

const fallbackClasses = { assistant: 'text-markdown', reasoning: 'text-ui text-muted-foreground', tool: 'text-ui' }

/** On a phone the text itself, because there the renderer takes longer. */
function MarkdownPlainFallback({ content, variant = 'assistant', className }: SimpleMarkdownRendererProps) {
  if (!content || !isMobileSurface()) return null
  return <div className={mergeClassNames('w-full wrap-break-word whitespace-pre-wrap', fallbackClasses[variant], className)}>{content}</div>
}
