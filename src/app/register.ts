import { registerWindowDialog } from '../shell/window-parts'

registerWindowDialog(() => import('./keys/chord-hint').then((module) => module.ChordHint))
registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))
