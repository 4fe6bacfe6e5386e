import { lazy, type ReactNode, Suspense, useState } from 'react'
import { isMobileSurface } from '../runtime/surface'
import { mergeClassNames } from '../ui/class-names'
import { loadedRenderer } from './loaded-renderer'
import type { SimpleMarkdownRendererProps } from './markdown-renderer'

// Markdown anywhere outside a growing answer. This file is small and always there; what renders comes when it is first needed.

const LazyRenderer = lazy(async () => ({ default: (await import('./markdown-renderer')).SimpleMarkdownRenderer }))

export type MarkdownContentProps = SimpleMarkdownRendererProps & {
  /** Shown until the renderer is there. */
  fallbackContent?: ReactNode
}

export function MarkdownContent({ fallbackContent, ...props }: MarkdownContentProps) {
  // A text that begins with the renderer at hand never shows a fallback, and none changes its element later.
  const [Renderer] = useState(() => loadedRenderer.current)
  if (Renderer) return <Renderer {...props} />
  return (
    <Suspense fallback={fallbackContent ?? <MarkdownPlainFallback {...props} />}>
      <LazyRenderer {...props} />
    </Suspense>
  )
}

const fallbackClasses = { assistant: 'text-markdown', reasoning: 'text-ui text-muted-foreground', tool: 'text-ui' }

/** Keeps the text its place, so that nothing below it moves. A phone shows it, because there the renderer takes longer. */
function MarkdownPlainFallback({ content, variant = 'assistant', className }: SimpleMarkdownRendererProps) {
  const look = mergeClassNames(
    'w-full wrap-break-word whitespace-pre-wrap',
    fallbackClasses[variant],
    !isMobileSurface() && 'invisible',
    className,
  )
  return content && <div className={look}>{content}</div>
}
