import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import type { ConfirmDialogOptions } from './confirm-dialog'
import { createQuestion } from './question'

/** `await confirmQuestion.ask({...})` answers true or false, and never fails. `WindowConfirmDialog` shows it. */
export const confirmQuestion = createQuestion<ConfirmDialogOptions, boolean>(false)

// What was asked about one server must not happen on the next one.
onRuntimeEndpointChanged(() => confirmQuestion.answer(false))
