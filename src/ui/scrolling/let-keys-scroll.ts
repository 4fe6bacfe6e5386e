/** For the `ref` of what is read in a dialog: without the focus, keys can't reach the end of what is longer than its room. */
export function letKeysScroll(element: HTMLElement | null): void {
  if (element && element.scrollHeight > element.clientHeight) element.tabIndex = 0
}
