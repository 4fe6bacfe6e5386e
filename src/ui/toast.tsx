import { type ReactElement, useEffect, useState } from 'react'
import { create } from 'zustand'
import { keepForeignOrder } from '../i18n/translate-now'
import { wordsForFailure } from './failure-words'
import { lateModule, useLateModule } from './late-module'
import type { Sonner } from './toast-list'

export type ToastId = string | number

export type ToastAction = {
  label: string
  /** By a promise of false its user stays with something else first: the toast comes again. */
  onClick: () => unknown
}

export type ToastOptions = {
  /** A toast with the id of another one takes its place. */
  id?: ToastId
  description?: string
  /** Milliseconds; with `Infinity` it stays until somebody closes it. */
  duration?: number
  action?: ToastAction
  cancel?: ToastAction
  /** Otherwise it is where all others are. */
  position?: 'top-center'
  className?: string
  /** When it goes, also because the user closed it. */
  onDismiss?: () => void
}

const lateList = lateModule(() => import('./toast-list'))

type Waiting = { id: ToastId; text: string; show(sonner: Sonner): unknown }

/** What is said before the list of toasts is there waits for it. */
const useWaiting = create<{ toasts: Waiting[] }>(() => ({ toasts: [] }))
let connected: Sonner | null = null
/** What a toast leaves out, the library would take from the one whose place it takes: its reason, its buttons. */
const blank = {
  description: undefined,
  duration: undefined,
  action: undefined,
  cancel: undefined,
  position: undefined,
  className: undefined,
  onDismiss: undefined,
} satisfies ToastOptions
let count = 0

function connect(sonner: Sonner): () => void {
  connected = sonner
  for (const waiting of useWaiting.getState().toasts) waiting.show(sonner)
  useWaiting.setState({ toasts: [] })
  return () => void (connected = null)
}

function say(text: string, options: ToastOptions | undefined, draw: (sonner: Sonner, options: ToastOptions) => unknown): ToastId {
  const id = options?.id ?? `toast-${++count}`
  const said: Waiting = { id, text, show: (sonner) => draw(sonner, { ...blank, ...options, id }) }
  if (connected) said.show(connected)
  else useWaiting.setState(({ toasts }) => ({ toasts: [...toasts.filter((other) => other.id !== id), said] }))
  return id
}

/** In milliseconds. Failures are read, and so is what can be done, such as to take something back. All else is only noticed. */
const timeToRead = 8000

function show(kind: 'success' | 'error' | 'warning' | 'info' | 'message' | 'loading', text: string, options?: ToastOptions): ToastId {
  // The library has another name for a toast whose time is up.
  const said = keepForeignOrder(text)
  const ordered = options?.description ? { ...options, description: keepForeignOrder(options.description) } : options
  return say(said, ordered, (sonner, all) =>
    sonner[kind](said, { ...all, duration: all.duration ?? (all.action && timeToRead), onAutoClose: all.onDismiss }),
  )
}

function dismiss(id?: ToastId): void {
  // The library would take away what gets the same id in the next moment.
  if (connected && id !== undefined && connected.getToasts().every((shown) => shown.id !== id)) return
  if (connected) connected.dismiss(id)
  else useWaiting.setState(({ toasts }) => ({ toasts: toasts.filter((other) => id !== undefined && other.id !== id) }))
}

/** Says something in a corner of the window for a moment. Texts are translated already. Each answers the toast's id. */
export const toast = {
  success: (text: string, options?: ToastOptions): ToastId => show('success', text, options),
  error: (text: string, options?: ToastOptions): ToastId => show('error', text, { duration: timeToRead, ...options }),
  /** An error, and below the text why it came about. */
  failure: (text: string, error: unknown): ToastId => toast.error(text, { description: wordsForFailure(error) }),
  warning: (text: string, options?: ToastOptions): ToastId => show('warning', text, { duration: timeToRead, ...options }),
  info: (text: string, options?: ToastOptions): ToastId => show('info', text, options),
  /** Without an icon. */
  message: (text: string, options?: ToastOptions): ToastId => show('message', text, options),
  /** Stays until another toast takes its place or it is dismissed. */
  loading: (text: string, options?: ToastOptions): ToastId => show('loading', text, options),
  /** Content of its own on the same surface. `text` stands for it where it can't be drawn. */
  custom(render: (id: ToastId) => ReactElement, { text = '', ...options }: ToastOptions & { text?: string } = {}): ToastId {
    // What the library calls custom has no button that closes it.
    return say(text, options, (sonner, all) => sonner.message(() => render(all.id!), all))
  },
  dismiss,
}

/** Draws the toasts. Every root has one. */
export function ToastHost() {
  const list = useLateModule(lateList)
  const last = useWaiting((state) => state.toasts.findLast(({ text }) => text))
  const isNeeded = useWaiting((state) => state.toasts.length > 0)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    if (isNeeded) void lateList.load().then((loaded) => setFailed(!loaded))
  }, [isNeeded, last])
  if (list) return <list.ToastList onReady={connect} />
  // The server has gone away before it could send the list, and that has to be said as well.
  return (
    hasFailed &&
    last && (
      <p role="status" className="fixed end-4 top-13 z-50 max-w-80 rounded-lg bg-popover px-3 py-2.5 text-ui shadow-popup">
        {last.text}
      </p>
    )
  )
}
