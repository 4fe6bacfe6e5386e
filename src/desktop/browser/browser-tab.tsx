/*
 * Shows the page through a view that is imported on demand in the desktop shell, and through
 * FramedTab everywhere else.
 */
import { isDesktopShell } from '../../runtime/platform'
import { LateView } from '../../ui/late-view'
import { FramedTab } from './framed/framed-tab'
import type { BrowserTabPlace } from './tab-place'

const loadPageViewTab = () => import('./page-view/page-view-tab').then((module) => module.PageViewTab)

/** A page beside the chat. */
export function BrowserTab(place: BrowserTabPlace) {
  return isDesktopShell() ? <LateView load={loadPageViewTab} props={place} /> : <FramedTab {...place} />
}
