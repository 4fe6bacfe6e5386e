import { registerWindowDialog } from '../shell/window-parts'

registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))
