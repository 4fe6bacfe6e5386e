import { registerBackgroundWork } from '../shell/window-parts'

// What only devices with a touch screen need.

const hasTouch = () => navigator.maxTouchPoints > 0

if (hasTouch()) registerBackgroundWork('main', () => import('./fingers').then((module) => module.Fingers))
