import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { findChatInput } from '../../sessions/chat-scope'
import type { SettingsScreenProps } from '../../shell/layout-views'
import { syncSettings } from '../../shell/preferences/settings-sync'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialogs/dialog'
import { useToastPlace } from '../../ui/toast-place'
import '../page-loaders'
import { SettingsView, useHasOneColumn } from './settings-view'

/** A list that is open in the settings closes first. */
const openLists = '[data-slot="dropdown-menu-content"][data-open], [data-slot="select-content"][data-open]'

/** While the window fades out, it still shows its page. */
const fadeTime = 200

/** The settings over the application. Where there is little room they take all of it. */
export function SettingsWindow({ open, onOpenChange }: SettingsScreenProps) {
  const { t } = useI18n()
  const hasOneColumn = useHasOneColumn()
  const isForRow = useUIStore((state) => Boolean(state.settingsJumpRequest?.itemId))
  const [opening, setOpening] = useState<{ open: boolean; from: Element | null; isForRow: boolean }>({ open: false, from: null, isForRow })
  if (open !== opening.open) setOpening({ open, from: open ? document.activeElement : opening.from, isForRow })
  // Some settings are saved whole, and must not undo what other devices have changed.
  useEffect(() => {
    if (open) void syncSettings({ bootstrap: false })
  }, [open])
  // Where only one thing shows at a time, the next opening begins with the list of all pages.
  useEffect(() => {
    if (open || !hasOneColumn) return undefined
    const timer = setTimeout(() => useUIStore.getState().setSettingsPage('home'), fadeTime)
    return () => clearTimeout(timer)
  }, [open, hasOneColumn])
  // Some notices stay until what they tell of is mended, which is often done here.
  const isFramed = open && !hasOneColumn
  useEffect(() => {
    if (!isFramed) return undefined
    useToastPlace.setState({ besideClose: 'max(5vw, 50vw - 600px) + 40px' })
    return () => useToastPlace.setState({ besideClose: undefined })
  }, [isFramed])
  const close = () =>
    void leaveForms(() => {
      // The chat takes the focus where nobody has it, and somebody may have been writing elsewhere.
      document.querySelector<HTMLElement>('[data-settings-view]')?.focus({ preventScroll: true })
      onOpenChange(false)
    })
  const change = (isOpen: boolean) => {
    if (isOpen) onOpenChange(true)
    else if (!document.querySelector(openLists)) close()
  }
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        showCloseButton={false}
        layerClassName={hasOneColumn ? 'p-0' : undefined}
        initialFocus={() => findFirstFocus(opening.isForRow)}
        finalFocus={() => findLastFocus(opening.from)}
        className={
          hasOneColumn
            ? 'h-full max-w-none gap-0 rounded-none bg-background p-(--edges) [--edges:env(safe-area-inset-top)_env(safe-area-inset-right)_env(safe-area-inset-bottom)_env(safe-area-inset-left)]'
            : 'h-[85%] max-h-[900px] w-[90%] max-w-[1200px] gap-0 overflow-hidden p-0'
        }
      >
        <DialogTitle className="sr-only">{t('settings.view.home.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('settings.window.description')}</DialogDescription>
        <SettingsView onClose={close} />
      </DialogContent>
    </Dialog>
  )
}

/** On a phone the field would bring up the keyboard, which covers the pages. Beside a page that is alone there is none. */
function findFirstFocus(isForRow: boolean): HTMLElement | true {
  const view = document.querySelector<HTMLElement>('[data-settings-view]')
  const { activeElement } = document
  // The page that somebody came for knows where to begin.
  if (activeElement instanceof HTMLElement && view?.contains(activeElement)) return activeElement
  // A row that somebody came for takes the focus as soon as it is there: what is typed meanwhile is not meant for the search.
  const field = isForRow || matchMedia('(pointer: coarse)').matches ? null : view?.querySelector<HTMLElement>('[data-settings-search]')
  return field ?? view ?? true
}

/** The button that led here may have gone with what was changed, such as one for connecting the first provider. */
function findLastFocus(opener: Element | null): HTMLElement | boolean {
  const { activeElement } = document
  const hasGoneOn = activeElement !== null && activeElement !== document.body && !activeElement.closest('[data-settings-view]')
  if (hasGoneOn) return false
  if (!opener || opener.isConnected || matchMedia('(pointer: coarse)').matches) return true
  // The palette goes as soon as it has led here. Whoever used it goes on where it was opened.
  if (opener.closest('[role="dialog"]')) return true
  return findChatInput() ?? true
}
