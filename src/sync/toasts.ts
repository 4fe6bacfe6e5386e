import { useI18nStore } from '../i18n/i18n-store'
import { translate, type TranslationKey } from '../i18n/translate'
import { toast, type ToastId, type ToastOptions } from '../ui/toast'

/** A text in the language of the window, for code that is no view. */
export function text(key: TranslationKey): string {
  return translate(useI18nStore.getState().dictionary, key)
}

export type ShowToast = (title: string, options: ToastOptions) => void

export const showInfo: ShowToast = (title, options) => toast.info(title, options)
export const showError: ShowToast = (title, options) => toast.error(title, options)

export function dismissToast(id: ToastId): void {
  toast.dismiss(id)
}

/** Asks the window to show a session. */
export function openSession(sessionId: string, directory: string, runtimeKey: string): void {
  window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId, directory, runtimeKey } }))
}
