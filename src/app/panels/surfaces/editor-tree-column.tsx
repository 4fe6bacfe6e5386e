/*
 * Draws the file tree in a column that can be closed, resized at its inner edge or marked to fill
 * the space. The width lives in a CSS variable: while the handle moves, it is set on the element
 * directly, and only the end of the move stores it, which renders the column again with that
 * value.
 */
import { useRef, type CSSProperties } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { treeWidth } from '../../../shell/ui-state/ui-context-panel'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { LateView, type LoadView } from '../../../ui/late-view'
import { ResizeHandle } from '../../../ui/resize-handle'

type EditorTreeColumnProps = {
  tree: LoadView<{ visible: boolean }>
  /**
   * The tree is open. A closed one stays mounted, but is inert and transparent, so it can't take
   * the focus.
   */
  visible: boolean
  /** The files surface is on screen. */
  active: boolean
  /** No editor stands beside it. */
  fill?: boolean
  /**
   * Decides where the border and the handle go: a tree on the left has them at its end, one on the
   * right at its start.
   */
  side: 'left' | 'right'
}

/** The file tree beside the editor. */
export function EditorTreeColumn({ tree, visible, active, fill = false, side }: EditorTreeColumnProps) {
  const { t } = useI18n()
  const width = useUIStore((state) => state.contextEditorTreeWidth)
  const setWidth = useUIStore((state) => state.setContextEditorTreeWidth)
  const columnRef = useRef<HTMLDivElement>(null)
  // Goes past React, so a move doesn't render the tree at each step.
  const showWidth = (pixels: number) => columnRef.current?.style.setProperty('--mv-editor-tree-width', `${pixels}px`)
  // A closed column, or one without an editor beside it, has nothing to be resized against.
  const hasEdge = visible && !fill
  return (
    <div
      ref={columnRef}
      className={mergeClassNames('mv-tree-column relative overflow-clip', hasEdge && (side === 'left' ? 'border-e' : 'border-s'))}
      style={{ '--mv-editor-tree-width': `${width}px` } as CSSProperties}
      data-fill={fill || undefined}
      data-closed={!visible || undefined}
    >
      <div inert={!visible} className={mergeClassNames('mv-tree flex h-full flex-col transition-opacity', !visible && 'opacity-0')}>
        <LateView load={tree} props={{ visible: visible && active }} />
      </div>
      {hasEdge && (
        <ResizeHandle
          label={t('contextPanel.actions.resizePanelAria')}
          edge={side === 'left' ? 'end' : 'start'}
          size={width}
          least={treeWidth.least}
          most={() => treeWidth.most}
          onMove={showWidth}
          onEnd={setWidth}
        />
      )}
    </div>
  )
}
