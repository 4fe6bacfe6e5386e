import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { ChangedFile, ChangedLines } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { useDeviceInfo } from '../../runtime/platform'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { isMessageGoingOn } from '../../shell/composer-fields'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { isImeComposing } from '../../ui/ime-composing'
import { playKey } from '../../ui/keys-ahead'
import { whenPointerRests } from '../../ui/moving-pointer'
import { isFocusOnItsWay } from '../../ui/open-layers'
import { recoverFocus } from '../../ui/row-focus'
import { moveThroughRows } from '../../ui/row-keys'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { ChangedFileMenu, type FileMenuTarget } from './changed-file-menu'
import { ChangedFileRow } from './changed-file-row'
import {
  buildChangesRows,
  findChangedLines,
  findNeighbour,
  groupChanges,
  isStaged,
  keepPlaces,
  type ChangesRow,
  type ViewedFile,
} from './changes-rows'
import { findPanel } from './find-panel'
import { DirectoryRow, GroupHeaderRow } from './folder-rows'

type ChangesListProps = {
  directory: string
  files: readonly ChangedFile[]
  changedLines: ChangedLines | undefined
  /** Of the message of their commit. */
  messageField: RefObject<HTMLTextAreaElement | null>
  onView: (viewed: ViewedFile) => void
  isVisible: boolean
}

/** More rows than these are only drawn where they can be seen. */
const mostPlainRows = 150

/** What differs from the last commit, with all that can be done to it. One row at a time has its controls in the tab order. */
export function ChangesList({ directory, files: latest, changedLines, messageField, onView, isVisible }: ChangesListProps) {
  const { t } = useI18n()
  const scroller = useRef<HTMLDivElement>(null)
  const files = useSteadyFiles(latest, scroller)
  const hasStaged = files.some(isStaged)
  useLayoutEffect(() => (hasStaged ? steadyField(scroller.current!, messageField) : undefined), [hasStaged, messageField])
  const isTree = useUIStore((state) => state.gitChangesViewMode === 'tree')
  const rowHeight = (useDeviceInfo().hasCoarsePointer ? 44 : 28) * (useUIStore((state) => state.fontSize) / 100)
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set())
  const [chosenKey, setChosenKey] = useState<string | null>(null)
  const groups = useMemo(() => groupChanges(files), [files])
  const rows = useMemo(() => buildChangesRows(groups, isTree, closed), [groups, isTree, closed])
  const activeKey = rows.some(({ key }) => key === chosenKey) ? chosenKey : (rows.find(({ kind }) => kind === 'file') ?? rows[0])?.key
  const toggle = useCallback((key: string) => setClosed((keys) => toggleSetMember(keys, key)), [])

  const [menu, setMenu] = useState<FileMenuTarget | null>(null)
  const frame = useRef<HTMLDivElement>(null)
  useFocusWhenAsked('git', isVisible, () => {
    const row = frame.current?.querySelector<HTMLElement>('[data-row-main][tabindex="0"]')
    const arrival = row ?? frame.current
    arrival?.focus({ preventScroll: true })
  })
  const focusedKey = useRef<string | null>(null)
  /** Where a question was asked that has the focus now. */
  const askedKey = useRef<string | null>(null)
  const formerRows = useRef(rows)
  // Somebody who stages one file after the other by keyboard goes on from where they are.
  useLayoutEffect(() => {
    // The question whether to revert a file may still fade, and would then have nobody to give the focus to.
    const key = focusedKey.current ?? (isFocusOnItsWay() ? askedKey.current : null)
    // "Unstage all" goes, and its row stays.
    const own = document.activeElement === document.body ? focusedKey.current : null
    const next = findNeighbour(formerRows.current, rows, key) ?? own
    formerRows.current = rows
    const heir = next && scroller.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(next)}"] [data-row-main]`)
    if (!heir) return
    heir.focus({ preventScroll: true })
    heir.scrollIntoView({ block: 'nearest' })
  }, [rows])
  useLayoutEffect(
    () => () => {
      if (focusedKey.current !== null) recoverFocus(findPanel)
      else if (askedKey.current !== null && isFocusOnItsWay()) findPanel()?.focus()
    },
    [],
  )
  const isVirtual = rows.length > mostPlainRows
  /** The heading of the group that a row belongs to stays in sight. */
  const findHeader = (index: number) => rows.findLastIndex(({ kind }, position) => kind === 'header' && position <= index)
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: isVirtual ? rows.length : 0,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    overscan: 12,
    rangeExtractor: (range) => [...new Set([findHeader(range.startIndex), ...defaultRangeExtractor(range)])],
  })
  const firstHeader = findHeader(list.range?.startIndex ?? 0)
  const isPinned = (index: number) => (isVirtual ? index === firstHeader : rows[index]!.kind === 'header')

  const openMenu = (event: MouseEvent) => {
    const element = (event.target as Element).closest<HTMLElement>('[data-row]')
    const row = rows.find(({ key }) => key === element?.dataset.row)
    if (!element || row?.kind !== 'file') return
    event.preventDefault()
    // The keyboard's menu key has no place of its own.
    const place = new DOMRect(event.clientX, event.clientY)
    setMenu({
      file: row.file,
      group: row.group.id,
      row: element,
      anchor: event.button < 0 ? element : { getBoundingClientRect: () => place },
    })
  }
  /** Whoever begins to write here means the message of the commit, and whoever is in the middle of another one goes on with that. */
  const passOn = (event: KeyboardEvent | ClipboardEvent, written: globalThis.KeyboardEvent | string) => {
    const { current: field } = messageField
    if (!field?.matches(':enabled') || isMessageGoingOn()) return
    event.preventDefault()
    field.focus()
    playKey(written)
  }
  const drawRow = (index: number) => {
    const row = rows[index]!
    const shared = { directory, isActive: row.key === activeKey, rowKey: row.key }
    if (row.kind === 'header') return <GroupHeaderRow {...shared} group={row.group} isOpen={row.isOpen} onToggle={toggle} />
    if (row.kind === 'directory') return <DirectoryRow {...shared} row={row} onToggle={toggle} />
    const { file, group, depth } = row
    const lines = changedLines && findChangedLines(changedLines, file, group.id)
    return (
      <ChangedFileRow
        {...shared}
        file={file}
        group={group.id}
        depth={depth}
        isTree={isTree}
        added={lines?.insertions}
        removed={lines?.deletions}
        onView={onView}
        onMenu={setMenu}
      />
    )
  }
  const visible = isVirtual ? list.getVirtualItems() : rows.map((_, index) => ({ index, start: 0 }))
  return (
    <ScrollableOverlay
      ref={scroller}
      disableHorizontal
      preventOverscroll
      // Also on a phone held sideways a file shows below the headings.
      outerClassName={mergeClassNames('min-h-24 shrink grow-0', rows.length > 2 && 'pointer-coarse:min-h-36')}
      className="scroll-pt-7 px-1.5 pb-1.5 pointer-coarse:scroll-pt-11"
    >
      <div
        role="list"
        aria-label={t('gitView.changes.changedFilesAria')}
        ref={frame}
        tabIndex={-1}
        className="mv-touch-buttons relative outline-none"
        style={isVirtual ? { height: list.getTotalSize() } : undefined}
        onKeyDown={(event) => {
          moveThroughRows(event)
          if (isLetter(event)) passOn(event, event.nativeEvent)
        }}
        onPaste={(event) => {
          const text = event.clipboardData.getData('text/plain')
          if (text) passOn(event, text)
        }}
        // After the first half of a double click something else may stand there.
        onClickCapture={(event) => findFirstHalf(event) && event.stopPropagation()}
        onContextMenu={openMenu}
        onFocus={({ target }) => {
          focusedKey.current = target.closest<HTMLElement>('[data-row]')?.dataset.row ?? null
          // The buttons of a heading are always in the tab order, and would take the files out of it.
          if (!target.matches('[data-depth="-1"] ~ *')) setChosenKey(focusedKey.current)
        }}
        // A row that goes away with the focus tells nobody.
        onBlur={({ relatedTarget }) => {
          askedKey.current = relatedTarget?.closest('[role="dialog"], [role="menu"]') ? focusedKey.current : null
          focusedKey.current = null
        }}
      >
        {visible.map(({ index, start }) => (
          <div
            key={elementKey(rows[index]!)}
            role="listitem"
            aria-setsize={isVirtual ? rows.length : undefined}
            aria-posinset={isVirtual ? index + 1 : undefined}
            data-row={rows[index]!.key}
            className={mergeClassNames(
              isPinned(index) ? 'sticky top-0 z-10 bg-[var(--panel-ground,var(--surface-background))]' : isVirtual && 'absolute inset-x-0',
              // The browser holds a scrolled list by a row in sight, and would follow one that was staged just now to its new place.
              rows[index]!.group.id === 'staged' && '[overflow-anchor:none]',
            )}
            style={{ height: rowHeight, top: isVirtual && !isPinned(index) ? start : undefined }}
          >
            {drawRow(index)}
          </div>
        ))}
      </div>
      <ChangedFileMenu directory={directory} target={menu} onClose={() => setMenu(null)} />
    </ScrollableOverlay>
  )
}

/** A pointer may be on its way to a row: until it rests, what others add isn't shown yet, and what they take away keeps its place. */
function useSteadyFiles(files: readonly ChangedFile[], scroller: RefObject<HTMLElement | null>): readonly ChangedFile[] {
  const [{ latest, shown }, setShown] = useState({ latest: files, shown: files })
  if (latest !== files) setShown({ latest: files, shown: keepPlaces(shown, files) })
  useLayoutEffect(() => whenPointerRests(scroller.current, () => setShown({ latest: files, shown: files })), [files, scroller])
  return shown
}

/**
 * The field of somebody who writes about staged files stays where it is while others come. Where none is staged the commit takes all, and
 * they have to be seen.
 */
function steadyField(list: HTMLElement, field: RefObject<HTMLElement | null>): () => void {
  const leaving = new AbortController()
  const { signal } = leaving
  // Only then: the press that takes the focus away is meant for what stands there now.
  const settle = () =>
    setTimeout(() => {
      list.style.maxHeight = ''
      if (!signal.aborted && document.activeElement === field.current) list.style.maxHeight = `${list.offsetHeight}px`
    })
  settle()
  for (const change of ['focusin', 'focusout']) document.addEventListener(change, settle, { signal })
  // Whoever stages files or opens folders goes on writing in the field.
  list.addEventListener('click', settle, { signal })
  return () => {
    leaving.abort()
    settle()
  }
}

/** A space presses what has the focus. */
function isLetter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event
  return [...key].length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey && !isImeComposing(event)
}

/** Of the element. It goes along when its file changes the group: to make thousands staged ones takes no new elements. */
function elementKey(row: ChangesRow): string {
  const isAlone = row.kind === 'file' && (row.group.id !== 'staged' || row.file.working_dir === ' ')
  return isAlone ? `/${row.file.path}` : row.key
}
