import { registerWindowDialog } from '../../shell/window-parts'

registerWindowDialog(() => import('./window-updates').then((module) => module.WindowUpdates))
