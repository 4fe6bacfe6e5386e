import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { focusAgain } from '../../ui/leave-focus'
import { isTextEntryTarget } from '../../ui/text-entry'
import { askView, type PageView } from '../browser/page-view/page-view'

/** A page may take the focus a moment after it was clicked. */
const graceTime = 400
/** In milliseconds: the browser may take this long to follow the page, whatever has the focus here by then. */
const handover = 30

/**
 * While the agent works in a page, what the user types goes on to where they are typing. `needsFocus`: many pages react only while
 * they have the focus. The shell can make them believe that; else they get it, unless somebody is typing.
 */
export async function keepUserFocus<Result>(view: PageView, needsFocus: boolean, work: () => Promise<Result>): Promise<Result> {
  const before = document.activeElement
  if (view.contains(before)) return work()
  let isLent = needsFocus && !(await pretendFocus(view)) && !isTextEntryTarget(document.activeElement)

  const giveBack = () => {
    if (isLent || !view.contains(document.activeElement)) return
    returnFocus(view, before)
    setTimeout(() => {
      // Keys would still go to the page, although this window believes to have the focus.
      if (document.activeElement !== before || !(before instanceof HTMLElement)) return
      before.blur()
      returnFocus(view, before)
    }, handover)
  }
  // When a page takes the focus by itself, some browsers only tell the window that it has lost it.
  const guards: [EventTarget, string][] = [
    [document, 'focusin'],
    [window, 'blur'],
  ]
  for (const [target, event] of guards) target.addEventListener(event, giveBack, true)
  if (isLent) view.focus({ preventScroll: true })
  try {
    return await work()
  } finally {
    isLent = false
    giveBack()
    setTimeout(() => {
      for (const [target, event] of guards) target.removeEventListener(event, giveBack, true)
    }, graceTime)
  }
}

function returnFocus(view: PageView, to: Element | null): void {
  if (to instanceof HTMLElement && to !== document.body && to.isConnected) focusAgain(to)
  else view.blur()
}

async function pretendFocus(view: PageView): Promise<boolean> {
  const webContentsId = askView(() => view.getWebContentsId(), -1)
  const answer = await invokeDesktopCommand('desktop_browser_keep_page_focused', { webContentsId }).catch(() => null)
  return isRecord(answer) && answer.focused === true
}
