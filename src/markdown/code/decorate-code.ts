/*
 * Turns the `pre` elements of rendered markdown into cards and leaves diagrams alone. Each card is
 * cloned from a template kept per labels object, takes the place of its `pre` and then receives it
 * as content. After that the code is split into lines and the wrapping set, by the same function
 * that switches it later on existing cards.
 */
import { applyToggleState, createActionButton } from '../decorate-buttons'
import type { MarkdownDecorationContext, MarkdownLabels } from '../decoration-context'
import { escapeHtml } from '../parsing/escape-html'
import { trimTrailingEmptyLine } from '../parsing/open-fence'

/** Every code block becomes a card with its language, a switch for long lines and a copy button. */
export function decorateCodeBlocks(container: Element, context: MarkdownDecorationContext): void {
  for (const pre of container.querySelectorAll('pre')) {
    // The `pre` inside a finished card is found again when the container is decorated once more;
    // `closest` keeps it from getting a second card.
    if (!pre.parentNode || isDiagramSource(pre) || pre.closest('[data-component="markdown-code"]')) continue
    if (pre.closest('[data-markdown="mermaid-block"]')) continue
    const { card, body } = createCard(languageOf(pre), context)
    // The order counts: appended first, `pre` would already be inside the card that is to replace
    // it.
    pre.replaceWith(card)
    body.append(pre)
    splitLines(pre)
    applyWrapState(card, context.codeBlockLineWrap, context.labels)
  }
}

export function applyMarkdownCodeBlockWrapState(container: Element, wrap: boolean, labels: MarkdownLabels): void {
  for (const card of container.querySelectorAll('[data-component="markdown-code"]')) applyWrapState(card, wrap, labels)
}

/** markdown.css does the rest by `data-code-wrap`. */
function applyWrapState(card: Element, wrap: boolean, labels: MarkdownLabels): void {
  card.setAttribute('data-code-wrap', String(wrap))
  const toggle = card.querySelector('[data-md-action="toggle-code-wrap"]')
  if (toggle) applyToggleState(toggle, wrap, { enable: labels.enableCodeWrap, disable: labels.disableCodeWrap })
}

function isDiagramSource(pre: Element): boolean {
  return pre.querySelector('code.language-mermaid') !== null
}

function languageOf(pre: Element): string {
  const className = pre.querySelector('code')?.className ?? ''
  // `data-md-lang` goes first and keeps its letter case. Without it, a class of `shiki
  // language-C++` gives `c++`.
  return pre.getAttribute('data-md-lang') || /(?:^|\s)language-([\w+#.-]+)/.exec(className)?.[1]?.toLowerCase() || 'text'
}

/** A long answer has hundreds of them, all the same but for the name. */
const cards = new WeakMap<MarkdownLabels, HTMLElement>()

function createCard(language: string, { labels }: MarkdownDecorationContext): { card: HTMLElement; body: Element } {
  // Looked up by the identity of the labels object: another object gets a template with its own
  // words.
  const original = cards.get(labels) ?? buildCard(labels)
  cards.set(labels, original)
  // A clone has the attributes and content of the template, but no listeners added to it by
  // script.
  const card = original.cloneNode(true) as HTMLElement
  const [header, body] = card.children
  if (!header?.firstElementChild || !body) throw new Error('A code card has lost its parts.')
  header.firstElementChild.textContent = language
  return { card, body }
}

function buildCard(labels: MarkdownLabels): HTMLElement {
  const card = document.createElement('div')
  card.setAttribute('data-component', 'markdown-code')
  card.dir = 'ltr'
  const header = document.createElement('div')
  header.setAttribute('data-md-code-header', '')
  const actions = document.createElement('div')
  actions.setAttribute('data-md-code-actions', '')
  actions.append(
    createActionButton('toggle-code-wrap', labels.enableCodeWrap, 'textWrap'),
    createActionButton('copy-code', labels.copy, 'copy'),
  )
  // The empty span must stay first, since `createCard` writes the language into the header's first
  // child.
  header.append(document.createElement('span'), actions)
  const body = document.createElement('div')
  body.setAttribute('data-md-code-body', '')
  card.append(header, body)
  return card
}

/** One element a line, as highlighted code has them. */
function splitLines(pre: Element): void {
  const code = pre.querySelector(':scope > code')
  if (!code || code.hasAttribute('data-md-code-lines')) return
  code.setAttribute('data-md-code-lines', '')
  if (!code.querySelector(':scope > span.line')) {
    // `textContent` gives the characters without their escapes, so they are escaped again for
    // `innerHTML`. The line feeds stay between the spans and so remain part of the code's text.
    const lines = escapeHtml(code.textContent ?? '').split('\n')
    code.innerHTML = lines.map((line) => `<span class="line">${line}</span>`).join('\n')
  }
  trimTrailingEmptyLine(code)
}
