/*
 * Gives its children a column whose width is kept in the store of review choices. Moving the
 * handle writes the width straight to the element, without a render; the store learns it from
 * `onEnd`, and `onReset` puts back the usual width.
 */
import { useRef, type ReactNode } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { ResizeHandle } from '../ui/resize-handle'
import { usualTreeWidth, useReviewChoicesStore } from '../kit/diffs/review-choices-store'

/** In pixels. */
const leastTreeWidth = 160

/** Beside the file that is read, as wide as somebody makes it. */
export function TreeColumn({ children }: { children: ReactNode }) {
  const { t } = useI18n()
  // Also leads to the parent, half of whose width is the most, as in the class `max-w-1/2`: 900
  // pixels allow 450.
  const column = useRef<HTMLDivElement>(null)
  const treeWidth = useReviewChoicesStore((state) => state.treeWidth)
  const keep = (width: number) => useReviewChoicesStore.setState({ treeWidth: width })
  return (
    <div ref={column} className="relative max-w-1/2 shrink-0 border-e" style={{ width: treeWidth }}>
      {children}
      <ResizeHandle
        edge="end"
        label={t('diffView.fileTree.resize')}
        size={treeWidth}
        least={leastTreeWidth}
        most={() => (column.current?.parentElement?.clientWidth ?? 0) / 2}
        onMove={(width) => column.current?.style.setProperty('width', `${width}px`)}
        onEnd={keep}
        onReset={() => keep(usualTreeWidth)}
      />
    </div>
  )
}
