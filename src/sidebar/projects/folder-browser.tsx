/*
 * Shows a path field above a grid of folders and lets the keyboard work the grid while the caret
 * stays in the field. The caller owns the text and the entries: typing goes out through
 * `onTextChange`, opening a row through `onOpen`, and new props come back. The only state kept
 * here is the row picked by arrow key or pointer, tied to the text it was picked under. Each row
 * reports pointing and clicks back up, and scrolls itself into view when it turns active.
 */
import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { StatusBadge } from '../../ui/badges'
import { mergeClassNames } from '../../ui/class-names'
import { dropLostHalf } from '../../ui/double-click'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { keepFocus } from '../../ui/keep-focus'
import { listNavigationKeyFor } from '../../ui/list-keys'
import type { FolderEntry } from './typed-path'
import type { FolderListing } from './use-folder-listing'

/** Given where several folders can be added at once. */
export type FolderTicks = {
  /**
   * Compared as exact strings with the `path` of an entry, so another spelling of the same folder
   * shows as not ticked.
   */
  paths: ReadonlySet<string>
  /**
   * Where this is false, the row has no tick buttons, and Shift+Enter on it does nothing.
   */
  isOffered(path: string): boolean
  onToggle(path: string): void
  onQuickAdd(path: string): void
}

type FolderBrowserProps = {
  label: string
  text: string
  onTextChange(text: string): void
  listing: FolderListing
  entries: readonly FolderEntry[]
  /** Enter goes into the first entry, unless another is chosen. Otherwise it confirms the form. */
  suggestsFirst: boolean
  onOpen(path: string): void
  /**
   * Only puts a badge on the row. Such a folder can still be opened, and `isOffered` decides
   * separately about ticking.
   */
  projectPaths: ReadonlySet<string>
  ticks?: FolderTicks
  disabled: boolean
  /** Stands beside the field. */
  children?: ReactNode
}

/** Typing on narrows a folder with more. */
const mostRows = 300

/** A field for a path, over the folders that fit it. The focus stays in the field. */
export function FolderBrowser(props: FolderBrowserProps) {
  const { label, text, onTextChange, listing, suggestsFirst, onOpen, projectPaths, ticks, disabled, children } = props
  const { t } = useI18n()
  const id = useId()
  // Keys and pointer work on this cut list, so no row can be active that isn't drawn. Of 1000
  // entries, 300 are drawn and the status line counts the other 700.
  const entries = props.entries.slice(0, mostRows)
  // Keeps the text beside the index, so that a choice lapses by itself once the text changes, with
  // no effect to reset it.
  const [chosen, setChosen] = useState<{ text: string; index: number } | null>(null)
  // -1 stands for no row. Row 4 chosen under "~/co" no longer counts at "~/cod": there it is row 0
  // with `suggestsFirst`, otherwise none.
  const activeIndex = chosen?.text === text ? chosen.index : suggestsFirst ? 0 : -1
  // Undefined for -1, and also when the entries have shrunk below the chosen index.
  const active = entries[activeIndex]

  // A key that returns early is left to the browser: letters get typed, and Enter without an
  // active row submits the form.
  const onKeyDown = (event: KeyboardEvent) => {
    // During composition, arrows and Enter belong to the input method; handled here, they would
    // move the row or open a folder in the middle of a word.
    if (isImeComposing(event)) return
    const key = listNavigationKeyFor(event) ?? event.key
    // Stops at the ends instead of wrapping. In an empty list the minimum is -1, so no row is
    // active. ArrowUp may also reach -1, which lets go of the first row even with `suggestsFirst`,
    // so that Enter confirms the form.
    if (key === 'ArrowDown') setChosen({ text, index: Math.min(activeIndex + 1, entries.length - 1) })
    else if (key === 'ArrowUp') setChosen({ text, index: Math.max(activeIndex - 1, -1) })
    else if (key !== 'Enter' || !active) return
    else if (event.ctrlKey || event.metaKey) event.currentTarget.closest('form')?.requestSubmit()
    else if (!event.shiftKey) onOpen(active.path)
    else if (active.type === 'directory' && ticks?.isOffered(active.path)) ticks.onToggle(active.path)
    // Keeps the arrows from moving the caret, and Enter from submitting the form on top of what
    // was done above.
    event.preventDefault()
  }

  // A path that is typed or pasted takes the place of the one that stands there.
  const inputRef = useRef<HTMLInputElement>(null)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  // Must not depend on `text`: selecting again after a keystroke would let the next letter replace
  // what was just typed.
  useEffect(() => {
    const field = inputRef.current
    // Not by select(), which takes the focus, too. The dialog gives it, and would no longer know where it has come from.
    if (!hasTouchOnlyPointer) field?.setSelectionRange(0, field.value.length)
  }, [hasTouchOnlyPointer])

  // The "up" row doesn't count, so a folder that offers nothing but its parent is still reported
  // as empty.
  const hasFolders = entries.some(({ type }) => type === 'directory')
  // While disabled, the field is read-only and loses its key handler, and `inert` takes the list
  // out of reach, so neither can open or tick a folder.
  return (
    <div className="flex grow flex-col gap-1.5">
      <label htmlFor={`${id}-path`} className="text-meta text-muted-foreground">
        {label}
      </label>
      <div className="flex gap-2">
        <Input
          ref={inputRef}
          id={`${id}-path`}
          dir="ltr"
          role="combobox"
          aria-haspopup="grid"
          aria-expanded
          aria-controls={id}
          aria-activedescendant={active && `${id}-${activeIndex}`}
          className="font-mono"
          value={text}
          readOnly={disabled}
          onChange={(event) => onTextChange(event.target.value)}
          onKeyDown={disabled ? undefined : onKeyDown}
        />
        {children}
      </div>
      <div
        inert={disabled}
        className={mergeClassNames('h-24 grow overflow-y-auto rounded-lg border p-1', disabled && 'opacity-50')}
        onMouseDown={keepFocus}
        onClickCapture={dropLostHalf}
        onPointerLeave={() => setChosen(null)}
      >
        <div id={id} role="grid" aria-label={t('directoryExplorerDialog.browse.folders')} aria-multiselectable={Boolean(ticks)}>
          {entries.map((entry, index) => (
            <DirectoryEntryRow
              key={entry.path}
              id={`${id}-${index}`}
              entry={entry}
              isActive={index === activeIndex}
              isProject={entry.type === 'directory' && projectPaths.has(entry.path)}
              ticks={entry.type === 'directory' && ticks?.isOffered(entry.path) ? ticks : undefined}
              onPoint={() => index !== activeIndex && setChosen({ text, index })}
              onOpen={onOpen}
            />
          ))}
        </div>
        <p role="status" className="px-2 text-center text-meta text-muted-foreground not-empty:py-8">
          {listing.status === 'failed' && listing.reason}
          {listing.status === 'missing' && !ticks && t('directoryExplorerDialog.browse.missing')}
          {listing.status === 'ready' && !hasFolders && t('directoryExplorerDialog.browse.empty')}
          {props.entries.length > mostRows && t('directoryExplorerDialog.browse.more', { count: props.entries.length - mostRows })}
        </p>
      </div>
    </div>
  )
}

type DirectoryEntryRowProps = {
  /**
   * Goes on the first cell, not on the row, and is what the field's `aria-activedescendant` points
   * to.
   */
  id: string
  entry: FolderEntry
  isActive: boolean
  isProject: boolean
  ticks: FolderTicks | undefined
  /**
   * Called on each pointer move over the row; the browser above ignores it when the row is already
   * active.
   */
  onPoint(): void
  onOpen(path: string): void
}

function DirectoryEntryRow({ id, entry: { type, name, path }, isActive, isProject, ticks, onPoint, onOpen }: DirectoryEntryRowProps) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  // `nearest` scrolls no further than needed, so pointing at a row in full view doesn't shift the
  // list under the pointer.
  useEffect(() => {
    if (isActive) ref.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  const isTicked = ticks?.paths.has(path) ?? false
  // Out of the tab order like the row's main button, because the keyboard reaches the same actions
  // from the field.
  const small = { tabIndex: -1, hasTooltip: false, className: 'size-6 pointer-coarse:size-10' }
  const tickLabel = t('directoryExplorerDialog.browse.selectForAdd')
  const addLabel = t('directoryExplorerDialog.browse.quickAdd')
  return (
    <div
      ref={ref}
      role="row"
      className={mergeClassNames('flex h-8 scroll-my-1 items-center rounded-md pe-1 pointer-coarse:h-touch', isActive && 'bg-hover')}
      onPointerMove={onPoint}
    >
      <div id={id} role="gridcell" aria-selected={isTicked} className="h-full min-w-0 grow">
        <button type="button" tabIndex={-1} className="flex size-full items-center gap-2 px-2 text-start" onClick={() => onOpen(path)}>
          <Icon name={type === 'up' ? 'arrow-left-s' : 'folder-6'} className="text-muted-foreground rtl:-scale-x-100" />
          <bdi className="truncate">{type === 'up' ? t('directoryExplorerDialog.browse.up') : name}</bdi>
          {isProject && <StatusBadge className="ms-auto">{t('directoryExplorerDialog.browse.addedBadge')}</StatusBadge>}
        </button>
      </div>
      {ticks && (
        <div role="gridcell" className={mergeClassNames('flex', !isActive && !isTicked && 'pointer-fine:opacity-0')}>
          <IconButton {...small} icon="add" label={addLabel} title={addLabel} onClick={() => ticks.onQuickAdd(path)} />
          <IconButton
            {...small}
            icon={isTicked ? 'checkbox' : 'checkbox-blank'}
            iconClassName={isTicked ? 'text-primary' : undefined}
            label={tickLabel}
            title={tickLabel}
            aria-pressed={isTicked}
            onClick={() => ticks.onToggle(path)}
          />
        </div>
      )}
    </div>
  )
}
