import { translateNow } from '../../i18n/translate-now'

/** What screen readers and the keyboard need of the lines that were just drawn. */
export function improveAccess(container: HTMLElement): void {
  const root = container.shadowRoot
  if (!root) return
  for (const number of root.querySelectorAll('[data-column-number]:not([aria-hidden])')) number.setAttribute('aria-hidden', 'true')
  for (const line of root.querySelectorAll('[data-line][data-line-type^="change-"]:not([role])')) {
    line.setAttribute('role', line.getAttribute('data-line-type') === 'change-deletion' ? 'deletion' : 'insertion')
  }
  for (const button of root.querySelectorAll<HTMLElement>('[data-gutter] [data-expand-button]:not([tabindex])')) {
    button.tabIndex = 0
    button.ariaLabel = translateNow('diffView.context.show')
  }
}

/** Its buttons are no buttons for the browser. */
export function pressFocusedButton(event: KeyboardEvent): void {
  const [target] = event.composedPath()
  if (!(target instanceof HTMLElement) || target.dataset.expandButton === undefined || !['Enter', ' '].includes(event.key)) return
  event.preventDefault()
  target.click()
}

/** It follows the pointer. The keyboard has the lines themselves. */
export function nameCommentButton(container: HTMLElement): void {
  const button = container.shadowRoot?.querySelector<HTMLElement>('[data-utility-button]:not([tabindex])')
  if (!button) return
  button.tabIndex = -1
  button.ariaLabel = translateNow('inlineComment.lines.button')
}
