/*
 * Describes a page or one of its elements as plain values and changes nothing there. The selectors
 * that `readPage` gives for its controls can be handed back to `inspectElement` or to the scripts
 * that click and type. Long texts and lists are cut to keep the answers small.
 */
import type { PageTools } from './page-tools'

/** The page as somebody needs it who sees no picture: its text, and what can be pressed and filled in. */
export function readPage(tools: PageTools, { selector }: { selector: string }) {
  const mostElements = 120
  const longestText = 6_000
  const mostOptions = 30
  // The selector narrows only the list of controls; the text further down is that of the whole
  // body.
  const found = selector ? tools.find(selector) : document.documentElement
  if (tools.isFailure(found)) return found

  const controls =
    'a[href], button, input, select, textarea, summary, [role="button"], [role="link"], [role="tab"], [role="menuitem"], [role="checkbox"], ' +
    '[contenteditable]:not([contenteditable="false"])'
  const describeChoice = (element: Element) => {
    if (!(element instanceof HTMLSelectElement)) return {}
    // Both lists hold labels, not the options' values; `typeIntoField` looks for either. Of 45
    // options the first 30 are listed, and `optionsInList` says 45.
    const [chosen, options] = [element.selectedOptions, element.options].map((list) =>
      [...list].map(({ label }) => tools.squeeze(label).slice(0, 80)),
    )
    return {
      value: chosen!.join(', '),
      options: options!.slice(0, mostOptions),
      ...(options!.length > mostOptions && { optionsInList: options!.length }),
    }
  }
  // Only what lies inside the found element is searched, so a selector that names a button doesn't
  // list that button. Hidden controls go before the cut, or they would use up places among the
  // 120.
  const visible = [...found.querySelectorAll(controls)].filter(tools.isVisible)
  const elements = visible.slice(0, mostElements).map((element) => {
    // Counted from the window's corner, so these bounds hold only for the scroll position that is
    // reported with them.
    const { x, y, width, height, top, bottom } = element.getBoundingClientRect()
    const type = element.getAttribute('type')
    const role = element.getAttribute('role')
    const label = tools.labelOf(element)
    // Optional fields appear only where they apply, as spreading false or an empty string adds
    // nothing. `inViewport` goes by height alone: a top of -20 and a bottom of 10 count as in
    // view.
    return {
      selector: tools.selectorOf(element),
      tag: element.localName,
      ...(label && { label }),
      ...(type && { type: type.slice(0, 80) }),
      ...(role && { role: role.slice(0, 80) }),
      ...describeChoice(element),
      bounds: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
      ...(bottom > 0 && top < innerHeight && { inViewport: true }),
      ...(tools.isDisabled(element) && { disabled: true }),
      ...(!tools.hasName(element) && { missingAccessibleName: true }),
    }
  })
  // `innerText` leaves out what isn't rendered. Three or more line breaks shrink to two before the
  // length is measured, so the reported total is that of the shortened text.
  const text = (document.body?.innerText ?? '').replace(/\n{3,}/g, '\n\n').trim()
  // The truncation fields tell the reader that there is more: 150 visible controls give 120
  // elements and a total of 150.
  return {
    ok: true,
    title: document.title.slice(0, 200),
    scope: selector || 'document',
    scrollY: Math.round(scrollY),
    maxScrollY: Math.max(0, Math.round(document.documentElement.scrollHeight - innerHeight)),
    text: text.slice(0, longestText),
    ...(text.length > longestText && { textTruncated: true, textTotalChars: text.length }),
    elements,
    ...(visible.length > mostElements && { elementsTruncated: true, interactiveElementsOnPage: visible.length }),
  }
}

/** One element: what it says, how it looks and where it is. */
export function inspectElement(tools: PageTools, { selector }: { selector: string }) {
  const longestValue = 200
  const element = tools.find(selector)
  if (tools.isFailure(element)) return element
  const computed = getComputedStyle(element)
  const styles = [
    'display',
    'position',
    'color',
    'background-color',
    'font-family',
    'font-size',
    'font-weight',
    'line-height',
    'width',
    'height',
    'margin',
    'padding',
    'border',
    'border-radius',
    'opacity',
    'visibility',
    'overflow',
    'z-index',
    'flex',
    'grid-template-columns',
    'gap',
    'transform',
  ]
  // The value attribute of a password field is dropped; its other attributes stay.
  const attributes = [...element.attributes].filter(({ name }) => name !== 'value' || !tools.isSecret(element))
  const { x, y, width, height } = element.getBoundingClientRect()
  // Unlike `readPage`, this gives no sign when a text or an attribute was cut.
  return {
    ok: true,
    selector: tools.selectorOf(element),
    tag: element.localName,
    text: tools.renderedText(element).slice(0, 1_000),
    attributes: Object.fromEntries(attributes.map(({ name, value }) => [name, value.slice(0, longestValue)])),
    styles: Object.fromEntries(styles.map((name) => [name, computed.getPropertyValue(name)])),
    box: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
  }
}
