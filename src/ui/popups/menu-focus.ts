// The library moves the focus one frame after a menu has opened or its highlight has gone round the end. On a busy page the next
// key is there before that frame, and would act on the row behind the menu or on the item before.

const isOpen = (menu: HTMLElement) => menu.hasAttribute('data-open')

/** For the `ref` of a menu's popup: the focus is at once where the next key belongs. */
export function keepFocusAtHighlight(menu: HTMLElement | null): (() => void) | undefined {
  if (!menu) return
  const enter = () => {
    // A submenu that the pointer has opened leaves the keys with its parent.
    if (isOpen(menu) && !menu.hasAttribute('data-nested') && !menu.contains(document.activeElement)) menu.focus({ preventScroll: true })
  }
  const observer = new MutationObserver((changes) => {
    if (changes.some(({ target }) => target === menu)) enter()
    const item = changes.map(({ target }) => target as HTMLElement).findLast((changed) => changed.hasAttribute('data-highlighted'))
    if (isOpen(menu)) item?.focus({ preventScroll: true })
  })
  observer.observe(menu, { subtree: true, attributeFilter: ['data-open', 'data-highlighted'] })
  // The library first notes who gets the focus back.
  queueMicrotask(enter)

  // When its frame comes after all, the chosen item may have opened a field.
  const giveBack = ({ relatedTarget: former }: FocusEvent) => {
    if (!isOpen(menu) && former instanceof HTMLElement && !former.closest('[role="menu"]')) former.focus({ preventScroll: true })
  }
  menu.addEventListener('focusin', giveBack)
  return () => {
    observer.disconnect()
    menu.removeEventListener('focusin', giveBack)
  }
}
