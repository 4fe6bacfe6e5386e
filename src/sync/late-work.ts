import { lateModule } from '../ui/late-module'

/** What the live copy can do without in the first moments, in one module: each of its own would cost the first screen more. */
export const lateWork = lateModule(() => import('./later-work'))
