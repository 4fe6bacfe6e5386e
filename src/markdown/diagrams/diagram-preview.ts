import { type RefObject, useEffect, useRef } from 'react'
import type { ShowPopup } from '../popup-request'

type DiagramPreviewOptions = {
  containerRef: RefObject<HTMLElement | null>
  onShowPopup?: ShowPopup
  /** Where a diagram has the screen to itself, its wheel is not the page's. */
  allowMermaidWheelEvents: boolean
}

/** A click shows the diagram large. */
export function useDiagramPreview(options: DiagramPreviewOptions): void {
  const { containerRef, onShowPopup, allowMermaidWheelEvents } = options
  const showPopup = useRef(onShowPopup)
  useEffect(() => {
    showPopup.current = onShowPopup
  }, [onShowPopup])

  useEffect(() => {
    const container = containerRef.current
    if (!container) return undefined
    const listening = new AbortController()
    const { signal } = listening

    function handleClick({ target }: MouseEvent): void {
      if (!showPopup.current || !(target instanceof Element)) return
      if (target.closest('button, a, [role="button"]')) return
      const block = target.closest(diagramBlock)
      if (!block || !container?.contains(block)) return
      // The end of a drag is a click too.
      if (block.hasAttribute('data-mermaid-suppress-click')) return block.removeAttribute('data-mermaid-suppress-click')
      const source = block.getAttribute('data-md-source') ?? ''
      if (!source.trim()) return
      const filename = `Diagram ${[...container.querySelectorAll(diagramBlock)].indexOf(block) + 1}`
      const url = `data:text/plain;charset=utf-8,${encodeURIComponent(source)}`
      const metadata = { tool: 'mermaid-preview', filename } as const
      showPopup.current({ open: true, title: filename, content: '', metadata, mermaid: { url, source, filename } })
    }

    /** The page scrolls on over a diagram; only with the zoom key held the wheel is the diagram's. */
    function handleWheel(event: WheelEvent): void {
      if (allowMermaidWheelEvents || event.ctrlKey || event.metaKey) return
      if (event.target instanceof Element && event.target.closest(diagramBlock)) event.stopPropagation()
    }

    container.addEventListener('click', handleClick, { signal })
    container.addEventListener('wheel', handleWheel, { capture: true, passive: true, signal })
    return () => listening.abort()
  }, [containerRef, allowMermaidWheelEvents])
}

const diagramBlock = '[data-markdown="mermaid-block"]'
