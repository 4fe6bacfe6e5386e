import { useLayoutEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { keepForeignOrder } from '../../i18n/translate-now'
import { Button } from '../button'
import { lateView } from '../late-view'
import { confirmQuestion } from './confirm-question'
import { ConfirmingButton } from './confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog'
import { useLastShown } from '../use-last-shown'

const ConfirmLists = lateView(() => import('./confirm-lists').then((module) => module.ConfirmLists))
const ConfirmOption = lateView(() => import('./confirm-option').then((module) => module.ConfirmOption))

export type ConfirmDialogOptions = {
  title: string
  /** Line breaks in it are kept. */
  message?: string
  /** What it is about, such as files. Each entry stands on its own, whatever its letters. */
  lists?: readonly { label: string; entries: readonly string[] }[]
  /** What the confirming button says it will do. */
  action: string
  decline?: string
  destructive?: boolean
  /** Another way out, which declines as well. */
  instead?: { label: string; run: () => void }
  /** A tick between the text and the buttons. It tells each change at once, whatever is answered then. */
  option?: { label: string; isOn: boolean; choose: (isOn: boolean) => void }
}

/** Shows what `confirmQuestion` asks. Each window has one. */
export function WindowConfirmDialog() {
  const { t } = useI18n()
  const options = confirmQuestion.useRequest()
  const contentRef = useRef<HTMLDivElement>(null)
  const declineRef = useRef<HTMLButtonElement>(null)
  const shown = useLastShown(options)
  const opener = useRef<Element | null>(null)
  const place = useRef<HTMLElement | null>(null)
  useLayoutEffect(() => {
    if (!options) return
    opener.current = document.activeElement
    place.current = opener.current?.closest<HTMLElement>('[role="dialog"]') ?? null
  }, [options])
  // What was asked about may be gone by now, and its button with it. The focus then stays in the dialog that both lay in.
  const findFocus = () => (opener.current?.isConnected || !place.current?.isConnected ? true : place.current)
  // On a button below a long question it would hide how that begins.
  const findFirstFocus = () => {
    const content = contentRef.current
    return content && content.scrollHeight > content.clientHeight ? content : declineRef.current
  }
  return (
    <Dialog open={options !== null} onOpenChange={(open) => !open && confirmQuestion.answer(false)}>
      <DialogContent ref={contentRef} initialFocus={findFirstFocus} finalFocus={findFocus} className="max-w-md">
        <DialogHeader>
          <DialogTitle>{shown?.title}</DialogTitle>
          {/* Strangers may have written it. Only the whole dialog scrolls, so nobody agrees to what they haven't come past. */}
          {shown?.message && (
            <DialogDescription className="wrap-anywhere whitespace-pre-line">{keepForeignOrder(shown.message)}</DialogDescription>
          )}
        </DialogHeader>
        {shown?.lists && <ConfirmLists lists={shown.lists} />}
        {shown?.option && <ConfirmOption {...shown.option} />}
        <DialogFooter>
          {shown?.instead && (
            <ConfirmingButton
              question={shown}
              variant="ghost"
              className="sm:me-auto"
              onClick={() => (confirmQuestion.answer(false), shown.instead?.run())}
            >
              {shown.instead.label}
            </ConfirmingButton>
          )}
          <Button ref={declineRef} variant="outline" size="sm" onClick={() => confirmQuestion.answer(false)}>
            {shown?.decline ?? t('dialog.common.actions.cancel')}
          </Button>
          <ConfirmingButton
            question={shown}
            variant={shown?.destructive ? 'destructive' : 'default'}
            onClick={() => confirmQuestion.answer(true)}
          >
            {shown?.action}
          </ConfirmingButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
