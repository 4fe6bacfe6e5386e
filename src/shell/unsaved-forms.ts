import { translateNow } from '../i18n/translate-now'
import { confirmQuestion } from '../ui/dialogs/confirm-question'
import { toast } from '../ui/toast'

/** Forms of the settings that are saved by a button carry it while something is typed in them. */
const unsavedForms = '[data-settings-view] [data-unsaved="true"]'
/** Forms whose text is still there when the user comes back. */
const waitingForms = '[data-settings-view] [data-unsaved="kept"]'
/** Other fields are saved when the focus leaves them. One that goes with its page, as after Back, would not hear of that. */
const focusedField = '[data-settings-view] :focus:read-write:not([data-settings-search])'

/** Does what takes a page of the settings away. Where text would be lost with it, the user is asked first. Answers whether it was done. */
export async function leaveForms(leave: () => void): Promise<boolean> {
  if (!(await mayLoseText(() => document.querySelector(unsavedForms) !== null))) return false
  if (document.querySelector(waitingForms)) toast.info(translateNow('settings.window.unsaved.kept'))
  document.querySelector<HTMLElement>(focusedField)?.blur()
  leave()
  return true
}

// The window may go, too. For a form the browser asks then, and the user may stay and type on.
globalThis.window?.addEventListener('beforeunload', (event) => {
  if (document.querySelector(unsavedForms)) event.preventDefault()
  const field = document.querySelector<HTMLElement>(focusedField)
  field?.blur()
  field?.focus()
})

/** Asks where something is typed and not saved. If that is saved after all while the question is open, there is nothing left to ask. */
export async function mayLoseText(isUnsaved: () => boolean): Promise<boolean> {
  if (!isUnsaved()) return true
  const saved = new AbortController()
  const observer = new MutationObserver(() => !isUnsaved() && saved.abort())
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ['data-unsaved'] })
  const question = {
    title: translateNow('settings.window.unsaved.question'),
    message: translateNow('settings.window.unsaved.message'),
    action: translateNow('settings.window.unsaved.close'),
    destructive: true,
  }
  const isConfirmed = await confirmQuestion.ask(question, saved.signal)
  observer.disconnect()
  return isConfirmed || saved.signal.aborted
}
