import { toast, type ToastId, type ToastOptions } from '../ui/toast'

export type ShowToast = (title: string, options: ToastOptions) => void

export const showInfo: ShowToast = (title, options) => toast.info(title, options)
export const showError: ShowToast = (title, options) => toast.error(title, options)

export function dismissToast(id: ToastId): void {
  toast.dismiss(id)
}

/** Asks the window to show a session. Answers false when its user stays with what is half typed. */
export function openSession(sessionId: string, directory: string, runtimeKey: string): Promise<boolean> {
  return new Promise((answer) => {
    window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId, directory, runtimeKey, answer } }))
  })
}
