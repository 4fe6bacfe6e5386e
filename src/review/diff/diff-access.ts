import { translateNow } from '../../i18n/translate-now'
import { listColumns } from './diff-columns'

/** What screen readers and the keyboard need of the lines that were just drawn. */
export function improveAccess(container: HTMLElement): void {
  for (const { numbers, lines } of listColumns(container)) {
    for (const number of numbers.children) {
      // Only the digits: the button for a comment comes beside them.
      if (number.hasAttribute('data-column-number')) number.firstElementChild?.setAttribute('aria-hidden', 'true')
      if (!number.hasAttribute('data-separator')) continue
      for (const button of number.querySelectorAll<HTMLElement>('[data-expand-button]:not([tabindex])')) {
        button.tabIndex = 0
        button.ariaLabel = translateNow('diffView.context.show')
      }
    }
    for (const line of lines.children) {
      const type = line.hasAttribute('data-line') && !line.role && line.getAttribute('data-line-type')
      if (type && type.startsWith('change-')) line.role = type === 'change-deletion' ? 'deletion' : 'insertion'
    }
  }
}

/** The buttons of a diff are no buttons for the browser. */
export function pressFocusedButton(event: KeyboardEvent): void {
  const [target] = event.composedPath()
  if (!(target instanceof HTMLElement) || target.dataset.expandButton === undefined || !['Enter', ' '].includes(event.key)) return
  event.preventDefault()
  target.click()
}

/** The comment button follows the pointer. The keyboard has the lines themselves. */
export function nameCommentButton(container: HTMLElement): void {
  const button = container.shadowRoot?.querySelector<HTMLElement>('[data-utility-button]:not([tabindex])')
  if (!button) return
  button.tabIndex = -1
  button.ariaLabel = translateNow('inlineComment.lines.button')
}
