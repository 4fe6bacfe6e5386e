import type { ConfirmDialogOptions } from './confirm-dialog'
import { createQuestion } from './question'

/** `await confirmQuestion.ask({...})` answers true or false, and never fails. `WindowConfirmDialog` shows it. */
export const confirmQuestion = createQuestion<ConfirmDialogOptions, boolean>(false)
