/*
 * Draws the bar in one of two forms, a row of buttons or the search field, chosen by
 * `isSearchOpen` in the sidebar view store. `SidebarToolbar` owns the two moves between them: each
 * commits the new form synchronously and only then moves the focus, because the target exists only
 * in that form. Both moves go to `useSessionSearchKeys`, which ties them to a window event and to
 * Escape, while a press outside resets the store directly. Query and match count live in the same
 * store; the bar writes the query and only reads the count.
 */
import { useEffect, useEffectEvent, useRef, type KeyboardEvent, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { useCloseOnBack } from '../../ui/dialogs/use-close-on-back'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { isPlainEscape } from '../../ui/list-keys'
import { SearchInput } from '../../ui/search-input'
import { openAddProjectDialog } from '../../shell/add-project-request'
import { findFirstRow, rememberFocus, type FindFocus } from '../../ui/row-focus'
import { isTextEntryTarget } from '../../ui/text-entry'
import { lateView } from '../../ui/late-view'
import { useSidebarOptions } from '../sidebar-options'
import { openSessionSearch, resetSessionSearch, setSessionSearchQuery, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { ViewOptionsMenu } from './view-options-menu'

/**
 * Rendered only when the query has matches, so its module is imported dynamically.
 */
const SearchMessagesButton = lateView(() => import('../list/search-empty-state').then((module) => module.SearchMessagesButton))

type ToolbarProps = {
  isVisible: boolean
  /** A press outside of it closes the search. */
  sidebarRef: RefObject<HTMLElement | null>
}

/** The bar above the list: searching, adding a project, selecting, and how the list looks. */
export function SidebarToolbar({ isVisible, sidebarRef }: ToolbarProps) {
  const { t } = useI18n()
  const { mobileVariant, hideDirectoryControls } = useSidebarOptions()
  const isSearchOpen = useSidebarViewStore((state) => state.isSearchOpen)
  const isSelecting = useSidebarSelectionStore((state) => state.enabled)
  const toggleSelecting = useSidebarSelectionStore((state) => state.toggleMode)
  const shortcut = useUIStore((state) => formatShortcutBinding(getShortcutBinding('open_session_list', state.shortcutOverrides)))
  const inputRef = useRef<HTMLInputElement>(null)
  const searchButtonRef = useRef<HTMLButtonElement>(null)
  // Reads the ref when it is called. The button is unmounted while the search is open, so an
  // element kept from before would be a detached one.
  const findButton = () => searchButtonRef.current
  const findFocus = useRef<FindFocus>(findButton)
  // Also runs while the search is already open. The remembered focus then stays as it was, since
  // the active element may be the search field itself, and the old query is selected so that
  // typing replaces it.
  const openSearch = () => {
    // Whoever was writing goes on there.
    if (!isSearchOpen) findFocus.current = isTextEntryTarget(document.activeElement) ? rememberFocus(findButton) : findButton
    // At once, so that the next key that is typed finds the field.
    flushSync(openSessionSearch)
    // The ref is filled by now because `flushSync` has mounted the field. With an ordinary state
    // update it would still be null on the first opening.
    inputRef.current?.focus()
    inputRef.current?.select()
  }
  // The buttons have to be back in the document before the focus is looked for: `findButton`
  // returns the newly mounted search button, not the one that was pressed.
  const closeSearch = () => {
    flushSync(resetSessionSearch)
    findFocus.current()?.focus()
  }
  // Stays above the early return, so that both forms of the bar call the same hooks.
  useSessionSearchKeys({ enabled: isVisible, isSearchOpen, openSearch, closeSearch, sidebarRef })

  if (isSearchOpen) return <SessionSearch inputRef={inputRef} onClose={closeSearch} />
  // The mobile variant has large targets with any pointer, the others only with a coarse one.
  const buttonSize = mobileVariant ? 'size-touch' : 'pointer-coarse:size-touch'
  return (
    <div className="flex shrink-0 items-center gap-0.5 px-2 pb-2 *:-outline-offset-2">
      <Button
        ref={searchButtonRef}
        variant="ghost"
        size={mobileVariant ? 'touch' : 'sm'}
        aria-label={t('sessions.sidebar.header.search.placeholder')}
        className="group min-w-0 shrink grow justify-start gap-2 border-0 px-2 font-normal"
        onClick={openSearch}
      >
        <Icon name="search" />
        <span className="truncate">{t('sessions.sidebar.header.search.open')}</span>
        <kbd dir="ltr" className="hidden truncate font-sans text-micro text-faint-foreground group-hover:block">
          {shortcut}
        </kbd>
      </Button>
      {!hideDirectoryControls && (
        <IconButton
          icon="folder-add"
          label={t('sessions.sidebar.header.actions.addProject')}
          className={buttonSize}
          onClick={() => openAddProjectDialog()}
        />
      )}
      <IconButton
        icon="list-check-2"
        label={t('sessions.sidebar.header.actions.selectSessions')}
        aria-pressed={isSelecting}
        className={`${buttonSize} aria-pressed:bg-selection aria-pressed:text-foreground`}
        onClick={toggleSelecting}
      />
      <ViewOptionsMenu className={buttonSize} />
    </div>
  )
}

/**
 * The key handler sits on the wrapper, so Escape and the arrow also work from the buttons beside
 * the field.
 */
function SessionSearch({ inputRef, onClose }: { inputRef: RefObject<HTMLInputElement | null>; onClose(): void }) {
  const { t } = useI18n()
  const { mobileVariant } = useSidebarOptions()
  const query = useSidebarViewStore((state) => state.searchQuery)
  const count = useSidebarViewStore((state) => state.searchMatchCount)
  // Constantly true, because this component is mounted only while the search is open.
  useCloseOnBack(inputRef, true, onClose)
  // A query of blanks trims to nothing and opens nothing, nor does one with a count of 0. Without
  // this check Enter could open a row that nobody searched for.
  const openFirstMatch = () => {
    const first = query.trim() !== '' && count > 0 ? findFirstRow() : null
    first?.focus()
    first?.click()
  }
  // While an input method is composing, Enter and the arrow belong to its list of candidates.
  // Enter also counts only in the field itself, so that on a button it still presses that button.
  const onKeyDown = (event: KeyboardEvent) => {
    if (isPlainEscape(event)) onClose()
    else if (event.key === 'ArrowDown' && !isImeComposing(event)) findFirstRow()?.focus()
    else if (event.key === 'Enter' && event.target === inputRef.current && !isImeComposing(event)) openFirstMatch()
    else return
    // Only keys that were handled get here. The document listener below skips prevented events, so
    // one Escape in the field does not close the search twice.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div role="search" className={`flex shrink-0 gap-1 px-2 ${mobileVariant ? 'pb-2' : 'pb-1'}`} onKeyDown={onKeyDown}>
      <div className="min-w-0 grow">
        <SearchInput
          ref={inputRef}
          value={query}
          label={t('sessions.sidebar.header.search.placeholder')}
          onValueChange={setSessionSearchQuery}
        />
        {query.trim() !== '' && (
          <div className="flex items-center gap-2 px-2 pt-1 text-micro">
            <p role="status" className="grow text-muted-foreground">
              {t(`sessions.sidebar.header.search.matchCount${byCount(count, 'Single', 'Plural')}`, { count })}
            </p>
            {count > 0 && <SearchMessagesButton variant="link" className="h-auto p-0 text-micro" />}
          </div>
        )}
      </div>
      {mobileVariant && (
        <Button variant="ghost" size="touch" onClick={onClose}>
          {t('dialog.common.actions.cancel')}
        </Button>
      )}
    </div>
  )
}

type SearchKeys = Pick<ToolbarProps, 'sidebarRef'> & { enabled: boolean; isSearchOpen: boolean; openSearch(): void; closeSearch(): void }

/**
 * The two effects have separate conditions: a visible sidebar can be asked to open its search, and
 * only an open search listens for what closes it.
 */
function useSessionSearchKeys({ enabled, isSearchOpen, openSearch, closeSearch, sidebarRef }: SearchKeys): void {
  // The toolbar makes both functions anew on each render. As effect events they are called in
  // their latest form without being dependencies, so the listeners are not removed and added each
  // time.
  const open = useEffectEvent(openSearch)
  const leave = useEffectEvent(closeSearch)
  useEffect(() => {
    if (!enabled) return undefined
    const listener = () => open()
    window.addEventListener('morvalen:sidebar-session-search', listener)
    return () => window.removeEventListener('morvalen:sidebar-session-search', listener)
  }, [enabled])

  useEffect(() => {
    if (!isSearchOpen) return undefined
    // A press on a found row is inside the sidebar and keeps the search; one in the chat ends it.
    // Without a sidebar element, a press counts as outside unless it lands in a menu or dialog.
    const close = ({ target, defaultPrevented }: MouseEvent) => {
      // The second half of a double click, on the dialog that the first has opened.
      if (defaultPrevented) return
      // Menus and dialogs of the rows that were found lie outside of the sidebar, and need their rows.
      if (!(target instanceof Element) || sidebarRef.current?.contains(target) || target.closest('[role="menu"], [role$="dialog"]')) return
      // Does not go through `leave`, which would pull the focus back from where the press is about
      // to put it.
      resetSessionSearch()
    }
    // From any row that was found. Menus lie outside, and a name that is being edited keeps its keys.
    const closeByKey = (event: globalThis.KeyboardEvent) => {
      // Here a missing sidebar element means that the key is left alone.
      if (event.defaultPrevented || !isPlainEscape(event) || !sidebarRef.current?.contains(event.target as Node)) return
      leave()
      event.preventDefault()
      event.stopPropagation()
    }
    // Both listen in the bubbling phase on the document, so handlers further in come first and can
    // claim the event with `preventDefault`.
    document.addEventListener('mousedown', close)
    document.addEventListener('keydown', closeByKey)
    return () => {
      document.removeEventListener('mousedown', close)
      document.removeEventListener('keydown', closeByKey)
    }
  }, [isSearchOpen, sidebarRef])
}
