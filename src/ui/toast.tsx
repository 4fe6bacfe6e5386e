import { useEffect, useRef, type ReactElement } from 'react'
import { createPortal } from 'react-dom'
import { toast as sonner, Toaster } from 'sonner'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { buttonClassNames } from './button'
import { Icon } from './icon'
import { Spinner } from './spinner'

export type ToastId = string | number

type ToastAction = { label: string; onClick: () => void }

export type ToastOptions = {
  /** A toast with the id of another one takes its place. */
  id?: ToastId
  description?: string
  /** Milliseconds; with `Infinity` it stays until somebody closes it. */
  duration?: number
  action?: ToastAction
  cancel?: ToastAction
}

/** Failures are read, successes are only noticed. */
const timeToRead = { duration: 8000 }

/** Says something in a corner of the window for a moment. Texts are translated already. Each answers the toast's id. */
export const toast = {
  success: (text: string, options?: ToastOptions): ToastId => sonner.success(text, options),
  error: (text: string, options?: ToastOptions): ToastId => sonner.error(text, { ...timeToRead, ...options }),
  warning: (text: string, options?: ToastOptions): ToastId => sonner.warning(text, { ...timeToRead, ...options }),
  info: (text: string, options?: ToastOptions): ToastId => sonner.info(text, options),
  /** Without an icon. */
  message: (text: string, options?: ToastOptions): ToastId => sonner.message(text, options),
  /** Stays until another toast takes its place or it is dismissed. */
  loading: (text: string, options?: ToastOptions): ToastId => sonner.loading(text, options),
  /** Content of its own on the same surface. */
  custom: (render: (id: ToastId) => ReactElement, options?: ToastOptions): ToastId => sonner.custom(render, options),
  dismiss: (id?: ToastId): void => void sonner.dismiss(id),
}

const classNames = {
  toast:
    'group flex w-(--width) items-start gap-2 rounded-lg bg-popover px-3 py-2.5 font-sans text-ui text-popover-foreground shadow-popup',
  content: 'flex min-w-0 grow flex-col gap-0.5',
  description: 'text-meta text-muted-foreground',
  icon: 'relative mt-0.5 grid size-4 shrink-0 place-items-center',
  actionButton: buttonClassNames('secondary', 'xs', '-my-0.5'),
  cancelButton: buttonClassNames('ghost', 'xs', '-my-0.5'),
  closeButton:
    'absolute -end-2 -top-2 grid size-5 place-items-center rounded-full bg-popover text-muted-foreground opacity-0 shadow-popup ' +
    'group-hover:opacity-100 hover:text-foreground focus-visible:opacity-100',
}

const icons = {
  success: <Icon name="checkbox-circle" className="text-success" />,
  error: <Icon name="error-warning" className="text-error" />,
  warning: <Icon name="alert" className="text-warning" />,
  info: <Icon name="information" className="text-info" />,
  loading: <Spinner />,
  close: <Icon name="close" className="size-3" />,
}

/** The toast library has variables of its own under these names; the theme's are the ones that count. */
const themeColors = Object.fromEntries(['error', 'warning', 'success', 'info'].map((state) => [`--${state}-text`, 'inherit']))

/** Draws the toasts. Every root has one. */
export function ToastHost() {
  const { t, direction } = useI18n()
  const { isMobile } = useDeviceInfo()
  const side = direction === 'rtl' ? 'left' : 'right'
  const listRef = useRef<HTMLElement>(null)
  useEffect(() => keepOutOfTabOrder(listRef.current), [])
  return createPortal(
    // Dialogs lie beside the application's root, and toasts have to show above them.
    <Toaster
      ref={listRef}
      dir={direction}
      // On a phone the message field is at the bottom.
      position={isMobile ? 'top-center' : `bottom-${side}`}
      offset={16}
      mobileOffset={{ top: 'max(16px, env(safe-area-inset-top))' }}
      gap={8}
      icons={icons}
      style={themeColors}
      closeButton
      containerAriaLabel={t('common.toasts.label')}
      toastOptions={{ unstyled: true, classNames, closeButtonAriaLabel: t('common.toasts.close') }}
    />,
    document.body,
  )
}

/** A message that comes and goes is no stop on the way through the page; its buttons are. */
function keepOutOfTabOrder(section: HTMLElement | null): (() => void) | undefined {
  if (!section) return undefined
  const observer = new MutationObserver(() => {
    for (const item of section.querySelectorAll<HTMLElement>('[data-sonner-toast][tabindex="0"]')) item.tabIndex = -1
  })
  observer.observe(section, { childList: true, subtree: true })
  return () => observer.disconnect()
}
