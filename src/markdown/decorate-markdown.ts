/*
 * Runs the decorating steps over a rendered text in a fixed order, first direction and small
 * marks, then the larger blocks with their buttons. The steps share no variables: what one has
 * done is read back from attributes and elements in the container, which is why the whole can run
 * again on the same text.
 */
import { createMarkdownIcon, createSymbol } from './decorate-buttons'
import { decorateCodeBlocks } from './code/decorate-code'
import { decorateDiagrams } from './diagrams/decorate-diagrams'
import { decorateLinks } from './links/decorate-links'
import type { MarkdownDecorationContext } from './decoration-context'
import { decorateMarkdownTables } from './tables/markdown-tables'
import { directTexts } from './text-direction'

/**
 * Adds to a rendered text what markup alone can't say: buttons, icons, drawn diagrams. Each step leaves alone what it has
 * done before, and all that the buttons need later stands in the elements.
 */
export function decorateMarkdown(container: Element, context: MarkdownDecorationContext): void {
  directTexts(container)
  // Quotes and details inside a list item are left out here.
  for (const element of container.querySelectorAll(':is(blockquote, details):not(li *)')) element.setAttribute('dir', 'auto')
  for (const box of container.querySelectorAll('li > input, li > p:first-child > input'))
    box.closest('li')?.setAttribute('data-md-task', '')
  for (const box of container.querySelectorAll('input[type="checkbox"]')) box.setAttribute('aria-label', context.labels.taskDone)
  decorateDisclosures(container)
  decorateImageLabels(container)
  decorateMentions(container)
  decorateInlineCode(container)
  // Before the code blocks: this replaces each pre that holds a mermaid source, so
  // decorateCodeBlocks no longer meets it as code.
  decorateDiagrams(container, context)
  decorateCodeBlocks(container, context)
  decorateMarkdownTables(container, context)
  decorateLinks(container, context)
}

function decorateDisclosures(container: Element): void {
  for (const summary of container.querySelectorAll('details[data-md-details] > summary')) {
    if (summary.querySelector('[data-md-disclosure-icon]')) continue
    const title = document.createElement('span')
    // Appending moves the nodes rather than copying them, so listeners and elements inside the
    // title survive. The move comes before the icon is added, or the icon would end up inside the
    // title.
    title.append(...summary.childNodes)
    summary.append(createIconPlace('data-md-disclosure-icon', '', createMarkdownIcon('disclosure')), title)
  }
}

function decorateImageLabels(container: Element): void {
  const place = 'data-morvalen-markdown-image-label-icon'
  for (const label of container.querySelectorAll('[data-morvalen-markdown-image-label="true"]')) {
    // The icon's own place is the sign that this label was done; without the check each run would
    // prepend another.
    if (label.querySelector(`[${place}]`)) continue
    label.prepend(createIconPlace(place, 'true', createMarkdownIcon('image')))
  }
}

function createIconPlace(name: string, value: string, icon: Element): HTMLElement {
  const place = document.createElement('span')
  place.setAttribute(name, value)
  place.setAttribute('aria-hidden', 'true')
  place.append(icon)
  return place
}

function decorateMentions(container: Element): void {
  for (const mention of container.querySelectorAll('[data-attachment-citation]:not([data-attachment-citation=""]), a[data-skill-name]')) {
    // Any svg inside counts as the icon, so a mention that came with one gets no second.
    if (mention.querySelector('svg')) continue
    // The citation attribute names the symbol itself. A skill link without that attribute falls
    // back to the book.
    mention.prepend(createSymbol(`#${mention.getAttribute('data-attachment-citation') ?? 'mv-book-open'}`))
  }
}

function decorateInlineCode(container: Element): void {
  for (const code of container.querySelectorAll('code')) {
    // A code element directly in a pre is a block and belongs to decorateCodeBlocks.
    if (code.parentElement?.localName === 'pre') continue
    code.setAttribute('data-markdown', 'inline-code')
    code.setAttribute('dir', 'ltr')
    if (code.closest('table')) code.classList.add('whitespace-nowrap')
  }
}
