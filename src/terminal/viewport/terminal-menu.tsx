/*
 * Shows a terminal's menu at the point where it was asked for. The parent opens it with a request
 * and closes it by taking the request away, and the items work on the link and selection stored in
 * that request, not on what is there when an item is pressed. Most of the care goes to the focus:
 * it returns to the terminal, unless the chosen item sends it elsewhere.
 */
import { useLayoutEffect, useMemo, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { copyTextToClipboard } from '../../runtime/clipboard'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'

/** Where the menu was asked for, and what stood there and was selected then. */
export type MenuRequest = { x: number; y: number; link: string | null; selection: string }

type TerminalMenuProps = {
  request: MenuRequest | null
  onClose: () => void
  onOpenLink: (link: string) => void
  onPaste: () => void
  onFind: () => void
  onClear?: () => void
  /** Takes the selected text, or the last output, and the focus to the chat. */
  onAddToChat?: () => void
  findFocus: () => HTMLElement | null
}

export function TerminalMenu({ request, onClose, onOpenLink, onPaste, onFind, onClear, onAddToChat, findFocus }: TerminalMenuProps) {
  const { t } = useI18n()
  const shown = useLastShown(request)
  // Stands in for an element: a rectangle without width or height at the pointer, in coordinates
  // of the window. The memo keeps one object for as long as the same request is shown.
  const anchor = useMemo(() => shown && { getBoundingClientRect: () => DOMRect.fromRect({ x: shown.x, y: shown.y }) }, [shown])
  const copy = async (text: string) => {
    const { ok } = await copyTextToClipboard(text)
    if (!ok) toast.error(t('terminalView.toast.copyFailed'))
  }
  // True once an item was chosen that takes the focus away, to finding or to the chat. As a ref it
  // can be read at once, without waiting for a render.
  const isLeaving = useRef(false)
  // Reset when a new request comes, not when the menu closes, because finalFocus may still ask for
  // it after the request is gone.
  useLayoutEffect(() => {
    if (request) isLeaving.current = false
  }, [request])
  // For other reasons, such as a press outside, nothing is focused early here and finalFocus alone
  // decides.
  const close = (reason: string) => {
    onClose()
    if (isLeaving.current) return
    // The menu gives the focus back some frames later, and what is typed until then would be lost.
    if (reason === 'item-press' || reason === 'escape-key') findFocus()?.focus({ preventScroll: true })
  }
  return (
    <DropdownMenu open={request !== null} onOpenChange={(isOpen, { reason }) => !isOpen && close(reason)}>
      <DropdownMenuContent anchor={anchor ?? undefined} finalFocus={() => (isLeaving.current ? false : findFocus())} className="min-w-40">
        {shown?.link && (
          <DropdownMenuItem title={shown.link} onSelect={() => onOpenLink(shown.link!)}>
            {t('terminalView.actions.openLink')}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={!shown?.selection} onSelect={() => void copy(shown?.selection ?? '')}>
          {t('terminalView.actions.copy')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onPaste}>{t('terminalView.actions.paste')}</DropdownMenuItem>
        <DropdownMenuItem
          onSelect={() => {
            isLeaving.current = true
            onFind()
          }}
        >
          {t('terminalView.actions.find')}
        </DropdownMenuItem>
        {onClear && <DropdownMenuItem onSelect={onClear}>{t('terminalView.actions.clear')}</DropdownMenuItem>}
        {onAddToChat && (
          <DropdownMenuItem
            onSelect={() => {
              isLeaving.current = true
              onAddToChat()
            }}
          >
            {t(shown?.selection.trim() ? 'terminalView.actions.addToChat' : 'terminalView.actions.addLastToChat')}
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
