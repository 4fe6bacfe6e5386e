import { useCallback, useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../button'
import { lateView } from '../late-view'
import { confirmQuestion } from './confirm-question'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog'
import { useLastShown } from '../use-last-shown'

const ConfirmOption = lateView(() => import('./confirm-option').then((module) => module.ConfirmOption))

export type ConfirmDialogOptions = {
  title: string
  /** Line breaks in it are kept. */
  message?: string
  /** What the confirming button says it will do. */
  action: string
  decline?: string
  destructive?: boolean
  /** Another way out, which declines as well. */
  instead?: { label: string; run: () => void }
  /** A tick between the text and the buttons. It tells each change at once, whatever is answered then. */
  option?: { label: string; isOn: boolean; choose: (isOn: boolean) => void }
}

type Confirmation = { confirm: (options: ConfirmDialogOptions) => Promise<boolean>; dialog: ReactNode }

/** `await confirm({...})` asks and answers true or false, never fails. Draw `dialog` somewhere in the component. */
export function useConfirmDialog(): Confirmation {
  const [options, setOptions] = useState<ConfirmDialogOptions | null>(null)
  const resolver = useRef<((isConfirmed: boolean) => void) | null>(null)
  const isMounted = useRef(true)

  const settle = useCallback((isConfirmed: boolean) => {
    const resolve = resolver.current
    resolver.current = null
    setOptions(null)
    resolve?.(isConfirmed)
  }, [])

  const confirm = useCallback((next: ConfirmDialogOptions) => {
    resolver.current?.(false)
    // Nobody would see the question any more.
    if (!isMounted.current) return Promise.resolve(false)
    return new Promise<boolean>((resolve) => {
      resolver.current = resolve
      setOptions(next)
    })
  }, [])

  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
      resolver.current?.(false)
    }
  }, [])

  return { confirm, dialog: <ConfirmDialog options={options} onSettle={settle} /> }
}

/** What code outside the views asks. One lies in every window. */
export function WindowConfirmDialog() {
  return <ConfirmDialog options={confirmQuestion.useRequest()} onSettle={confirmQuestion.answer} />
}

type ConfirmDialogProps = { options: ConfirmDialogOptions | null; onSettle: (isConfirmed: boolean) => void }

function ConfirmDialog({ options, onSettle }: ConfirmDialogProps) {
  const { t } = useI18n()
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
  return (
    <Dialog open={options !== null} onOpenChange={(open) => !open && onSettle(false)}>
      <DialogContent initialFocus={declineRef} finalFocus={findFocus} className="max-w-md">
        <DialogHeader>
          <DialogTitle>{shown?.title}</DialogTitle>
          {/* A long text scrolls by itself: the focus on a button below it must not hide how it begins. */}
          {shown?.message && <DialogDescription className="max-h-[55dvh] overflow-y-auto wrap-anywhere whitespace-pre-line">{shown.message}</DialogDescription>}
        </DialogHeader>
        {shown?.option && <ConfirmOption {...shown.option} />}
        <DialogFooter>
          {shown?.instead && <Button variant="ghost" size="sm" className="sm:me-auto" onClick={() => (onSettle(false), shown.instead?.run())}>{shown.instead.label}</Button>}
          <Button ref={declineRef} variant="outline" size="sm" onClick={() => onSettle(false)}>
            {shown?.decline ?? t('dialog.common.actions.cancel')}
          </Button>
          <Button variant={shown?.destructive ? 'destructive' : 'default'} size="sm" onClick={() => onSettle(true)}>
            {shown?.action}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
