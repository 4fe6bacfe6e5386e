import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { toast as sonner, Toaster } from 'sonner'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { buttonClassNames } from './button'
import { readingTime } from './deliberate-press'
import { focusForKeys } from './finger-at-work'
import { Icon } from './icons/icon'
import { Spinner } from './spinner'
import type { ToastAction } from './toast'
import { useToastPlace } from './toast-place'

const classNames = {
  toast:
    'group flex w-(--width) flex-wrap items-start justify-end gap-2 rounded-lg bg-popover px-3 py-2.5 font-sans text-ui text-popover-foreground shadow-popup ' +
    // Those behind are as high as the one in front: a longer text would stick out.
    'data-[expanded=false]:data-[front=false]:*:opacity-0',
  // A long button goes below the text rather than squeeze it. Two of them always do, or one would stay above.
  content: 'flex min-w-0 grow basis-2/5 flex-col gap-0.5 group-has-data-cancel:basis-5/6',
  description: 'max-h-48 overflow-y-auto text-meta whitespace-pre-line text-muted-foreground',
  icon: 'relative mt-0.5 grid size-4 shrink-0 place-items-center',
  actionButton: buttonClassNames(
    'secondary',
    'xs',
    '-my-0.5 ' +
      // A finger needs more room than the button shows, but not that of the one that closes.
      'relative pointer-coarse:before:absolute pointer-coarse:before:end-0 pointer-coarse:before:-inset-y-2.5 pointer-coarse:before:-start-2.5 ' +
      "pointer-coarse:before:content-['']",
  ),
  cancelButton: buttonClassNames('ghost', 'xs', '-my-0.5'),
  closeButton:
    'absolute -end-2 -top-2 grid size-5 place-items-center rounded-full bg-popover text-muted-foreground opacity-0 shadow-popup ' +
    'group-hover:opacity-100 hover:text-foreground focus-visible:opacity-100 pointer-coarse:opacity-100',
}

const icons = {
  success: <Icon name="checkbox-circle" className="text-success" />,
  error: <Icon name="error-warning" className="text-error" />,
  warning: <Icon name="alert" className="text-warning" />,
  info: <Icon name="information" className="text-info" />,
  close: <Icon name="close" className="size-3" />,
}

/** The toast library has variables of its own under these names; the theme's are the ones that count. */
const themeColors = Object.fromEntries(['error', 'warning', 'success', 'info'].map((state) => [`--${state}-text`, 'inherit']))

/** How wide a chat is, in pixels, that has room for a toast beside the way back of a page. */
const leastBesideTitle = 420

const kinds = ['success', 'error', 'warning', 'info', 'message'] as const

export type Sonner = Pick<typeof sonner, (typeof kinds)[number] | 'loading' | 'dismiss' | 'getToasts'>

/** What a button leads to may have to wait, as for a form that is half typed. Its toast comes again then. */
const shows: Sonner = { ...sonner }
for (const kind of kinds) {
  shows[kind] = (text, options) => {
    const action = options?.action as ToastAction | undefined
    const press = async () => {
      const answer = action!.onClick()
      if (answer instanceof Promise && (await answer) === false) shows[kind](text, options)
    }
    return sonner[kind](text, { icon: undefined, ...options, action: action && { ...action, onClick: press } })
  }
}
// What the library itself calls loading can't be pushed away, and some of it lasts for as long as a server is out of reach.
shows.loading = (text, options) => shows.message(text, { ...options, icon: <Spinner />, duration: Infinity })

/** `onReady` gets what shows toasts here, and answers what ends that. */
export function ToastList({ onReady }: { onReady(shows: Sonner): () => void }) {
  const { t, direction } = useI18n()
  const { isMobile } = useDeviceInfo()
  const side = direction === 'rtl' ? 'left' : 'right'
  const {
    isBelowSearch,
    pageHead,
    top = pageHead === 'controls' ? '9.25rem' : isBelowSearch ? '6.25rem' : '52px',
    width,
    beside = '0px',
    besideClose,
  } = useToastPlace()
  // Beside a title there is room in a wide chat. In a narrow one they would cover the way back, and further down the first rows.
  const topWhenNarrow = pageHead === 'title' ? '6.25rem' : top
  const isNarrow = width !== undefined && width < leastBesideTitle
  const room = besideClose || width === undefined ? '100vw' : `${width}px`
  // Beside a wide panel the chat is narrower than a message would like to be.
  const style: Record<string, string> = { ...themeColors, '--width': `min(356px, calc(${room} - 32px))` }
  const listRef = useRef<HTMLElement>(null)
  useEffect(() => manageFocus(listRef.current), [])
  useEffect(() => onReady(shows), [onReady])
  return createPortal(
    // Dialogs lie beside the application's root, and toasts have to show above them.
    <Toaster
      ref={listRef}
      dir={direction}
      // At the bottom they would cover the buttons that send and stop; the header's stay free, too.
      position={isMobile ? 'top-center' : `top-${side}`}
      offset={{ top: isNarrow ? topWhenNarrow : top, [side]: `calc(${besideClose ?? beside} + 16px)` }}
      mobileOffset={{ top: `calc(${topWhenNarrow} + env(safe-area-inset-top, 0px))` }}
      gap={8}
      icons={icons}
      style={style}
      closeButton
      containerAriaLabel={t('common.toasts.label')}
      toastOptions={{ unstyled: true, classNames, closeButtonAriaLabel: t('common.toasts.close') }}
    />,
    document.body,
  )
}

/**
 * A message that comes and goes is no stop on the way through the page; its buttons are, the one that closes it last. While one of
 * them has the focus no message goes, and Escape leads back to where the user was, as does the end of the message.
 */
function manageFocus(section: HTMLElement | null): (() => void) | undefined {
  if (!section) return undefined
  let former: HTMLElement | null = null
  /** The list holds its messages while the pointer is over it. */
  const hold = (isHeld: boolean) => {
    const event = new MouseEvent(isHeld ? 'mousemove' : 'mouseout', { bubbles: true, relatedTarget: document.body })
    section.querySelector('ol')?.dispatchEvent(event)
  }
  const leave = () => {
    former?.focus({ preventScroll: true })
    former = null
    const { focusWayOn } = useToastPlace.getState()
    const isLost = document.activeElement === document.body || section.contains(document.activeElement)
    if (focusWayOn && isLost) focusForKeys({ focus: focusWayOn })
    hold(false)
  }
  const observer = new MutationObserver(() => {
    for (const item of section.querySelectorAll<HTMLElement>('[data-sonner-toast][tabindex="0"]')) {
      item.tabIndex = -1
      // It comes over what somebody may be about to press.
      item.style.pointerEvents = 'none'
      setTimeout(() => (item.style.pointerEvents = ''), readingTime)
    }
    for (const button of section.querySelectorAll('[data-close-button]:not(:last-child)')) button.parentElement!.append(button)
    // A finger pushes the message away also where its text could scroll, unless that is too long to show at once.
    for (const text of section.querySelectorAll<HTMLElement>('[data-description]')) {
      text.style.touchAction = text.scrollHeight > text.clientHeight ? '' : 'none'
    }
    if (former && document.activeElement === document.body) leave()
    forgetGone()
  })
  observer.observe(section, { childList: true, subtree: true })

  const listening = new AbortController()
  const { signal } = listening
  section.addEventListener(
    'focusin',
    (event) => {
      // The list itself would drag the focus back from wherever the user goes next.
      event.stopPropagation()
      const { relatedTarget } = event
      if (relatedTarget instanceof HTMLElement && !section.contains(relatedTarget)) former = relatedTarget
      hold(true)
    },
    { signal },
  )
  const release = () => {
    former = null
    hold(false)
  }
  section.addEventListener(
    'focusout',
    ({ target, relatedTarget }) => {
      if (relatedTarget instanceof Element) return void (!section.contains(relatedTarget) && release())
      // The message may have ended, or another window have the focus. Else the user has gone on behind the last element of the page.
      setTimeout(() => {
        if ((target as Element).isConnected && !section.contains(document.activeElement)) release()
      })
    },
    { signal },
  )
  section.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      leave()
    },
    { signal },
  )
  return () => {
    observer.disconnect()
    listening.abort()
  }
}

/** The library keeps the last hundred messages, and with them whatever their buttons and callbacks hold. Nobody asks for them. */
function forgetGone(): void {
  const history = sonner.getHistory()
  const shown = new Set(sonner.getToasts().map(({ id }) => id))
  for (const [index, { id }] of history.entries()) if (!shown.has(id)) history[index] = { id, dismiss: true }
}
