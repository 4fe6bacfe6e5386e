/*
 * Draws a JSON value as indented rows that open and close. The data is written to text and parsed
 * again, the tree is built from that, and the open state decides which of its nodes become rows.
 * Clicks on a row and the handle given to the parent both replace that one state. Short lists are
 * drawn whole, longer ones through a virtualizer.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { type Ref, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { parseWholeJson, writeWholeJson } from '../../lib/whole-json'
import { mergeClassNames } from '../class-names'
import { Icon } from '../icons/icon'
import { buildJsonTree, flattenJsonTree, type JsonTreeNode, type JsonTreeRowData, jsonValuePreview } from './json-tree-nodes'

export type JsonTreeHandle = { expandAll(): void; collapseAll(): void }

type JsonTreeProps = {
  ref?: Ref<JsonTreeHandle>
  data: unknown
  className?: string
  maxHeight?: string
  initiallyExpandedDepth?: number
  /** Takes the place of the browser's menu on a row. */
  onCopyPath?(id: string): void
}

/**
 * With 200 rows all are still drawn; one more and only those near the visible part are.
 */
const mostPlainRows = 200
/**
 * In pixels, and only a first estimate: `measureElement` reports the real height of a drawn row.
 */
const rowHeight = 20

/** A JSON value, one line a node. */
export function JsonTree({ ref, data, className, maxHeight = '100%', initiallyExpandedDepth = 2, onCopyPath }: JsonTreeProps) {
  // Strings compare by content, so a new object that is written the same way keeps the tree and
  // its rows.
  const text = useMemo(() => serialize(data), [data])
  const root = useMemo(() => (text === undefined ? null : buildJsonTree(parseWholeJson(text))), [text])
  // Nodes above `depth` are open, the others closed, except those that were toggled.
  const [open, setOpen] = useState({ depth: initiallyExpandedDepth, toggled: new Set<string>() })
  // The empty list is enough because `setOpen` stays the same function between renders.
  useImperativeHandle(
    ref,
    () => ({
      // The toggled ids have to go as well, or those nodes would be the only closed ones.
      expandAll: () => setOpen({ depth: Infinity, toggled: new Set() }),
      // Depth 0 closes the root too, which leaves a single row.
      collapseAll: () => setOpen({ depth: 0, toggled: new Set() }),
    }),
    [],
  )
  const rows = useMemo(() => {
    // The comparison binds tighter than `!==`, so a toggled id reverses what the depth says. With
    // depth 2, a toggled node at depth 1 is closed (true !== true), and one at depth 2 is open
    // (false !== true).
    return root ? flattenJsonTree(root, ({ id, depth }) => depth < open.depth !== open.toggled.has(id)) : []
  }, [root, open])

  const scroller = useRef<HTMLDivElement>(null)
  // The virtualizer is a hook and has to run either way; for a short list it is given a count of
  // 0.
  const isVirtual = rows.length > mostPlainRows
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: isVirtual ? rows.length : 0,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    // By id and not by index, so a measured height stays with its node when rows above it open or
    // close.
    getItemKey: (index) => rows[index]!.node.id,
    overscan: 20,
  })
  // Only after the last hook, since React needs the same hooks in each render.
  if (!root) return null

  const onToggle = (id: string) => setOpen(({ depth, toggled }) => ({ depth, toggled: toggleSetMember(toggled, id) }))
  const drawRow = (row: JsonTreeRowData) => <JsonTreeRow key={row.node.id} flatNode={row} onToggle={onToggle} onCopyPath={onCopyPath} />
  return (
    <div
      ref={scroller}
      dir="ltr"
      className={mergeClassNames('overflow-auto font-mono text-meta leading-5', className)}
      style={{ maxHeight }}
    >
      <div className="relative" style={isVirtual ? { height: list.getTotalSize() } : undefined}>
        {isVirtual
          ? list.getVirtualItems().map(({ key, index, start }) => (
              <div key={key} ref={list.measureElement} data-index={index} className="absolute min-w-full" style={{ top: start }}>
                {drawRow(rows[index]!)}
              </div>
            ))
          : rows.map(drawRow)}
      </div>
    </div>
  )
}

/**
 * Data that can't be written ends as undefined, and the tree then draws nothing instead of
 * throwing during the render.
 */
function serialize(data: unknown): string | undefined {
  try {
    return writeWholeJson(data)
  } catch {
    return undefined
  }
}

/**
 * Taken in turn by depth: keys at depths 1 and 4 share the first colour.
 */
const keyColors = ['text-(--syntax-function)', 'text-(--syntax-type)', 'text-(--syntax-keyword)']
/**
 * Types without an entry, such as null and the containers, are drawn in the muted colour.
 */
const valueColors: Partial<Record<JsonTreeNode['type'], string>> = {
  string: 'text-(--syntax-string)',
  number: 'text-(--syntax-number)',
  boolean: 'text-(--syntax-keyword)',
}

type JsonTreeRowProps = { flatNode: JsonTreeRowData; onToggle(id: string): void; onCopyPath?(id: string): void }

/**
 * Decides by `children`, not by `isExpandable`: a node that is empty or at the greatest depth gets
 * a spacer where others have their button.
 */
function JsonTreeRow({ flatNode: { node, isExpanded }, onToggle, onCopyPath }: JsonTreeRowProps) {
  const { t } = useI18n()
  const { id, key, type, value, depth, children } = node
  return (
    <div
      className="flex w-max min-w-full items-center gap-1 pe-2 whitespace-nowrap hover:bg-hover"
      style={{ paddingInlineStart: depth * 20 + 8 }}
      onContextMenu={
        onCopyPath &&
        ((event) => {
          event.preventDefault()
          onCopyPath(id)
        })
      }
    >
      {children?.length ? (
        <button
          type="button"
          aria-label={key}
          aria-expanded={isExpanded}
          className="rounded-sm text-muted-foreground hover:text-foreground active:bg-active"
          onClick={() => onToggle(id)}
        >
          <Icon name={isExpanded ? 'arrow-down-s' : 'arrow-right-s'} />
        </button>
      ) : (
        <span className="size-4 shrink-0" />
      )}
      {depth > 0 && <span className={keyColors[(depth - 1) % keyColors.length]}>{/^\d+$/.test(key) ? key : `"${key}"`}:</span>}
      <bdi dir="ltr" className={valueColors[type] ?? 'text-muted-foreground'} title={typeof value === 'string' ? value : undefined}>
        {isExpanded ? (type === 'array' ? '[' : '{') : jsonValuePreview(node, t)}
      </bdi>
    </div>
  )
}
