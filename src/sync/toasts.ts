import { useI18nStore } from '../i18n/i18n-store'
import { translate, type TranslationKey } from '../i18n/translate'
import type { toast, ToastId, ToastOptions } from '../ui/toast'

/** A text in the language of the window, for code that is no view. */
export function text(key: TranslationKey): string {
  return translate(useI18nStore.getState().dictionary, key)
}

export type ShowToast = (title: string, options: ToastOptions) => void

/** What shows toasts is loaded with the first one. They come in the order in which they were asked for. */
function withToasts(tell: (toasts: typeof toast) => void): void {
  import('../ui/toast').then((module) => tell(module.toast)).catch((error: unknown) => console.warn('A notice could not be shown:', error))
}

export const showInfo: ShowToast = (title, options) => withToasts((toasts) => toasts.info(title, options))
export const showError: ShowToast = (title, options) => withToasts((toasts) => toasts.error(title, options))

export function dismissToast(id: ToastId): void {
  withToasts((toasts) => toasts.dismiss(id))
}

/** Asks the window to show a session. */
export function openSession(sessionId: string, directory: string, runtimeKey: string): void {
  window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId, directory, runtimeKey } }))
}
