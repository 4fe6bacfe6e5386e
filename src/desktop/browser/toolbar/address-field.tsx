import { useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { openFileToUse } from '../../../kit/files/open-file-to-use'
import { useFocusWhenAsked } from '../../../shell/awaited-focus'
import { normalizePreviewUrl, previewUrlHost } from '../../../shell/context-panel/preview-urls'
import { useUIStore } from '../../../shell/ui-store'
import { focusForKeys } from '../../../ui/finger-at-work'
import { Icon } from '../../../ui/icons/icon'
import { IconButton } from '../../../ui/icon-button'
import { isImeComposing } from '../../../ui/ime-composing'
import { Input } from '../../../ui/input'
import { selectText } from '../../../ui/select-text'
import { forgetVisit, pagesOf, suggestPages, useBrowserHistory, type VisitedPage } from '../history/browser-history'
import { findTypedFile } from './typed-file'

type AddressFieldProps = {
  /** The folder whose panel has the tab. */
  panel: string
  directory: string
  /** Of the page that is shown; empty: none is. */
  address: string
  /** Stands before the address when it leads to another machine. */
  mark?: { icon: 'box-3'; label: string } | null
  isVisible: boolean
  onOpen(address: string): void
}

/** Shows where the tab is. What somebody types stays, wherever the page goes meanwhile. */
export function AddressField({ panel, directory, address, mark, isVisible, onOpen }: AddressFieldProps) {
  const { t } = useI18n()
  const listId = useId()
  const field = useRef<HTMLInputElement>(null)
  const [typed, setTyped] = useState<string | null>(null)
  const [isFocused, setFocused] = useState(false)
  const [isListClosed, setListClosed] = useState(false)
  const [marked, setMarked] = useState(-1)
  const [isInvalid, setInvalid] = useState(false)
  const pages = useBrowserHistory((state) => pagesOf(state, directory))
  // Somebody who only looks at the address wants to go somewhere else.
  const suggestions = isFocused && !isListClosed ? suggestPages(pages, typed ?? '').filter(({ url }) => url !== address) : []
  const highlighted = suggestions[marked]

  // Whoever opens an empty tab is about to enter an address, which must not go to the agent.
  useFocusWhenAsked('browser', isVisible, () => {
    if (address || !field.current) return
    focusForKeys(field.current)
    // What runs already can be chosen below it.
    setListClosed(true)
  })

  /** Whoever has pressed Enter may write elsewhere by the time a file has been looked up. */
  const hasFocus = () => document.activeElement === field.current
  const open = (text: string) => {
    // Whoever has mistyped it goes on from there.
    if (text.trim() && normalizePreviewUrl(text) === 'about:blank') return setInvalid(true)
    setTyped(null)
    setListClosed(true)
    setMarked(-1)
    // What is typed next may be meant for the page, such as a password, and must not go to the agent.
    if (hasFocus()) field.current?.form?.focus()
    if (text.trim()) onOpen(text)
  }
  const openTyped = async (text: string) => {
    const file = await findTypedFile(text, panel)
    // It has been typed on meanwhile.
    if (field.current?.value !== text) return
    if (!file) return open(text)
    edit(null)
    const { openContextFile, openContextFileAtLine } = useUIStore.getState()
    if (hasFocus()) openFileToUse(panel, file.path, file)
    else if (file.line) openContextFileAtLine(panel, file.path, file.line, file.column)
    else openContextFile(panel, file.path)
  }
  const edit = (text: string | null) => {
    setTyped(text)
    setInvalid(false)
    setMarked(-1)
    setListClosed(false)
  }
  const pressKey = (event: KeyboardEvent) => {
    if (isImeComposing(event)) return
    if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && suggestions.length > 0) {
      event.preventDefault()
      // None of them is one of the steps, too.
      const steps = suggestions.length + 1
      setMarked((last) => ((last + 1 + (event.key === 'ArrowDown' ? 1 : steps - 1)) % steps) - 1)
    } else if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      if (highlighted) setMarked(-1)
      else if (typed !== null) edit(null)
      else field.current?.blur()
    }
  }

  return (
    <form
      data-address-field
      tabIndex={-1}
      className="relative min-w-24 flex-1 outline-none"
      onKeyDown={pressKey}
      onSubmit={(event) => {
        event.preventDefault()
        if (highlighted || typed === null) open(highlighted?.url ?? address)
        else void openTyped(typed)
      }}
    >
      {mark && (
        <span
          title={mark.label}
          role="img"
          aria-label={mark.label}
          className="absolute inset-y-0 start-2 z-10 flex items-center text-muted-foreground"
        >
          <Icon name={mark.icon} className="size-3.5" />
        </span>
      )}
      <Input
        ref={field}
        inputSize="compact"
        inputMode="url"
        role="combobox"
        aria-label={t('contextPanel.browser.addressAria')}
        aria-invalid={isInvalid}
        aria-expanded={suggestions.length > 0}
        aria-controls={listId}
        aria-activedescendant={highlighted && `${listId}-${marked}`}
        placeholder={t('contextPanel.browser.addressPlaceholder')}
        className={mark ? 'ps-7' : undefined}
        dir="ltr"
        value={typed ?? address}
        onChange={(event) => edit(event.currentTarget.value)}
        onFocus={(event) => {
          setFocused(true)
          setListClosed(false)
          selectText(event)
        }}
        onBlur={() => {
          setFocused(false)
          setMarked(-1)
        }}
      />
      {suggestions.length > 0 && (
        <ul
          id={listId}
          role="listbox"
          aria-label={t('contextPanel.browser.history.label')}
          className="absolute inset-x-0 top-full z-30 mt-1 max-h-80 overflow-y-auto rounded-lg border bg-elevated p-1 shadow-lg"
          // The field keeps the focus, or the list would be gone before the click.
          onPointerDown={(event) => event.preventDefault()}
        >
          {suggestions.map((page, index) => (
            <Suggestion
              key={page.url}
              id={`${listId}-${index}`}
              page={page}
              isMarked={index === marked}
              onMark={() => setMarked(index)}
              onOpen={() => open(page.url)}
              onForget={() => forgetVisit(directory, page.url)}
            />
          ))}
        </ul>
      )}
    </form>
  )
}

type SuggestionProps = { id: string; page: VisitedPage; isMarked: boolean; onMark(): void; onOpen(): void; onForget(): void }

function Suggestion({ id, page: { url, title }, isMarked, onMark, onOpen, onForget }: SuggestionProps): ReactNode {
  const { t } = useI18n()
  return (
    <li
      id={id}
      role="option"
      aria-selected={isMarked}
      className="group/page flex cursor-pointer items-center gap-2 rounded-md px-2 py-1 aria-selected:bg-active"
      onPointerMove={isMarked ? undefined : onMark}
      onClick={onOpen}
    >
      <Icon name="global" className="size-3.5 shrink-0 text-muted-foreground" />
      <span className="min-w-0 flex-1">
        <bdi className="block truncate">{title || previewUrlHost(url)}</bdi>
        <span dir="ltr" className="block truncate text-meta text-muted-foreground">
          {url}
        </span>
      </span>
      <IconButton
        icon="close"
        label={t('contextPanel.browser.history.forget', { url })}
        hasTooltip={false}
        tabIndex={-1}
        className="size-6 shrink-0 opacity-0 group-hover/page:opacity-100 group-aria-selected/page:opacity-100 pointer-coarse:opacity-100"
        iconClassName="size-3.5"
        onClick={(event) => {
          event.stopPropagation()
          onForget()
        }}
      />
    </li>
  )
}
