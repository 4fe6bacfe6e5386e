/*
 * Makes the DOM elements that a panel is put together from: containers, text fields and buttons
 * with a word or an icon. The buttons share one helper for their type, label and click, and their
 * makers add the content. Labels are translated once, when the element is made.
 */
import type { TranslationKey } from '../../../i18n/translate'
import { translateNow } from '../../../i18n/translate-now'
import { buttonClassNames } from '../../../ui/button'
import { ensureIconSymbol, type IconName } from '../../../ui/icons/icon-sprite'

// Fields and buttons that look like the widgets, for panels of an editor.

export function createElement(name: string, className: string, children: Node[]): HTMLElement {
  const element = document.createElement(name)
  element.className = className
  element.append(...children)
  return element
}

export function createField(label: TranslationKey): HTMLInputElement {
  const field = document.createElement('input')
  field.type = 'text'
  field.spellcheck = false
  field.autocapitalize = 'none'
  field.placeholder = translateNow(label)
  // The placeholder is gone as soon as something is typed; the name for screen readers has to
  // stay.
  field.setAttribute('aria-label', translateNow(label))
  return field
}

/**
 * Neither listens nor knows whether it is pressed: whoever makes it adds the click and sets
 * `aria-pressed`.
 */
export function createToggle(text: string, label: TranslationKey): HTMLButtonElement {
  const button = createButton(label, 'mv-search-option')
  button.textContent = text
  return button
}

export function createTextButton(label: TranslationKey, press: () => void): HTMLButtonElement {
  const button = createButton(label, buttonClassNames('outline', 'xs'), press)
  button.textContent = translateNow(label)
  return button
}

export function createIconButton(icon: IconName, label: TranslationKey, press: () => void): HTMLButtonElement {
  // The `use` below only points to a symbol by its id, so that symbol has to be there.
  ensureIconSymbol(icon)
  const button = createButton(label, buttonClassNames('ghost', 'icon', 'size-6'), press)
  button.innerHTML = `<svg class="mv-icon" viewBox="0 0 24 24" aria-hidden="true"><use href="#mv-${icon}"/></svg>`
  return button
}

function createButton(label: TranslationKey, className: string, press?: () => void): HTMLButtonElement {
  const button = document.createElement('button')
  // Without a type, a button inside a form would submit it.
  button.type = 'button'
  button.className = className
  button.title = translateNow(label)
  button.setAttribute('aria-label', translateNow(label))
  if (press) button.addEventListener('click', press)
  return button
}
