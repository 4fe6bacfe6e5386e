/*
 * Shows one diagram large, from the source in the popup or, without one, from its address. An
 * effect loads the text while the dialog is open, and the result is drawn as a fenced markdown
 * block. Meanwhile the body is watched for the drawn svg, whose proportions decide between a wide
 * and a square frame.
 */
import { useCallback, useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { MarkdownContent } from '../../../markdown/markdown-content'
import { TryAgainButton } from '../../../ui/load-failure'
import { Spinner } from '../../../ui/spinner'
import type { ToolOutputPopup } from '../popup'
import { type DiagramSource, loadDiagramSource } from './diagram-source'
import './diagram-viewer.css'
import { useViewerBox, ViewerFrame, type ViewerProps } from './viewer-frame'

export function DiagramViewer(props: ViewerProps & { diagram: NonNullable<ToolOutputPopup['mermaid']> }) {
  const { popup, diagram, onOpenChange, isMobile } = props
  const { t } = useI18n()
  const { url, source } = diagram
  const [attempt, setAttempt] = useState(0)
  const [loaded, setLoaded] = useState<{ url: string; attempt: number; result: DiagramSource } | null>(null)
  useEffect(() => {
    if (!popup.open || source) return undefined
    // Closing the dialog, another address or another attempt runs the cleanup, so an answer that
    // comes late is dropped and can't replace a newer one.
    let isCurrent = true
    void loadDiagramSource(url).then((result) => isCurrent && setLoaded({ url, attempt, result }))
    return () => {
      isCurrent = false
    }
  }, [popup.open, url, source, attempt])
  // A loaded result counts just for the address and attempt it was asked for. Pressing try again
  // raises `attempt`, which runs the effect anew and at once turns the error into the spinner.
  const result = source ? { source } : loaded?.url === url && loaded.attempt === attempt ? loaded.result : null

  const [isTall, setTall] = useState(false)
  // Used as a ref that returns its own cleanup. The empty dependencies keep it the same function,
  // or each render would disconnect the observer and set up another.
  const watchShape = useCallback((body: HTMLDivElement) => {
    const measure = () => {
      const box = body.querySelector<SVGSVGElement>('[data-markdown="mermaid"] svg')?.viewBox.baseVal
      // With no svg yet, or a viewBox without width, the last known shape stays.
      if (box?.width) setTall(box.width < box.height)
    }
    // The svg can enter the page long after the ref has run, for instance once the source is
    // loaded, so the first `measure` is not enough.
    const observer = new MutationObserver(measure)
    observer.observe(body, { childList: true, subtree: true })
    measure()
    return () => observer.disconnect()
  }, [])
  const box = useViewerBox(isMobile ? 0.92 : 0.85, 0.8)
  const side = Math.min(box.width, box.height)
  // A tall diagram in a box of 1200 by 700 gets 700 by 700, so the frame has no wide empty sides.
  const { width, height } = isTall ? { width: side, height: side } : box

  return (
    <ViewerFrame
      open={popup.open}
      title={popup.title}
      closeLabel={t('chat.toolOutputDialog.mermaid.closeAria')}
      {...{ width, onOpenChange }}
    >
      <div ref={watchShape} className="border-t bg-background" style={{ height }}>
        {result && 'source' in result ? (
          <MarkdownContent
            content={fenced(result.source)}
            variant="tool"
            className="markdown-mermaid-fullscreen"
            allowMermaidWheelEvents
            enableFileReferences={false}
          />
        ) : (
          <div role="status" className="flex h-full items-center justify-center gap-2 p-4 text-muted-foreground">
            {result ? (
              t(result.errorKey)
            ) : (
              <>
                <Spinner />
                {t('chat.toolOutputDialog.mermaid.loading')}
              </>
            )}
            {result && <TryAgainButton onClick={() => setAttempt(attempt + 1)} />}
          </div>
        )}
      </div>
    </ViewerFrame>
  )
}

/** In a fence that nothing in the source can close. */
function fenced(source: string): string {
  // One backtick more than the longest run in the source, and at least three: a source with a run
  // of three gets a fence of four.
  const fence = '`'.repeat(Math.max(2, ...(source.match(/`+/g) ?? []).map(({ length }) => length)) + 1)
  return `${fence}mermaid\n${source}\n${fence}`
}
