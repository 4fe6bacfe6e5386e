/** Lines that are scrolled sideways stay as they are where that isn't needed. */
export function bringIntoView(element: HTMLElement, block: 'nearest' | 'center'): void {
  const { top, bottom } = element.getBoundingClientRect()
  if (top < 0 || bottom > innerHeight) element.scrollIntoView({ block })
}
