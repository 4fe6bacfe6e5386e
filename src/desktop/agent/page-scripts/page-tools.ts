// What runs inside a page that the agent works in. Each function here travels as its own text (`run-in-page.ts`), so it uses
// nothing from outside itself but the browser and what it is handed.

export type PageFailure = { ok: false; error: string }

/** What the scripts of all actions have in common. */
export function createPageTools() {
  const longestLabel = 80
  const squeeze = (text: string) => text.replace(/\s+/g, ' ').trim()
  const attribute = (element: Element, name: string) => element.getAttribute(name)?.trim() ?? ''
  const renderedText = (element: Element) => squeeze((element as HTMLElement).innerText ?? element.textContent ?? '')
  /** A password must not leave the page. */
  const isSecret = (element: Element) => attribute(element, 'type').toLowerCase() === 'password'
  const valueOf = (element: Element) => (isSecret(element) ? '' : attribute(element, 'value'))

  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect()
    const style = getComputedStyle(element)
    return width >= 1 && height >= 1 && style.visibility !== 'hidden' && style.display !== 'none' && style.opacity !== '0'
  }

  const textOfLabel = (element: Element) => {
    const label = (element as HTMLInputElement).labels?.[0]
    // A list within its label counts as text of that.
    return label ? squeeze(renderedText(label).replace(renderedText(element), '')) : ''
  }

  /** What a person reads on a control, or beside it. */
  const labelOf = (element: Element) => {
    const full = attribute(element, 'aria-label')
    // A list to choose from reads as all that is in it.
    const short =
      (element.localName === 'select' ? '' : renderedText(element)) ||
      textOfLabel(element) ||
      valueOf(element) ||
      attribute(element, 'placeholder')
    return full.slice(0, 200) || short.slice(0, longestLabel)
  }

  const hasName = (element: Element) => {
    const labelledBy = attribute(element, 'aria-labelledby').split(/\s+/)[0]
    const label = labelledBy && document.getElementById(labelledBy)
    return Boolean(
      attribute(element, 'aria-label') ||
      (label && renderedText(label)) ||
      textOfLabel(element) ||
      attribute(element, 'title') ||
      attribute(element, 'alt') ||
      renderedText(element) ||
      valueOf(element),
    )
  }

  const isUnique = (selector: string) => {
    try {
      return document.querySelectorAll(selector).length === 1
    } catch {
      return false
    }
  }

  /** Fits this element and no other, also a moment later as long as the page keeps its form. */
  const selectorOf = (element: Element): string => {
    const isShort = (name: string) => name !== '' && name.length <= 200
    const tag = CSS.escape(element.localName)
    const id = isShort(element.id) && `#${CSS.escape(element.id)}`
    if (id && isUnique(id)) return id
    for (const name of ['data-testid', 'data-test-id', 'data-test', 'name', 'aria-label']) {
      const value = element.getAttribute(name)
      if (!value || value.includes('"') || !isShort(value)) continue
      const selector = `${tag}[${name}="${value.replaceAll('\\', '\\\\').replaceAll('\n', '\\a ')}"]`
      if (isUnique(selector)) return selector
    }
    for (const name of [...element.classList].filter(isShort)) {
      const selector = `${tag}.${CSS.escape(name)}`
      if (isUnique(selector)) return selector
    }
    let chain = ''
    for (let step: Element | null = element; step; step = step.parentElement) {
      const ownId = isShort(step.id) && `#${CSS.escape(step.id)}`
      const alike = [...(step.parentElement?.children ?? [])].filter(({ localName }) => localName === step!.localName)
      const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(step) + 1})` : ''
      const name = ownId && isUnique(ownId) ? ownId : CSS.escape(step.localName) + place
      chain = chain ? `${name} > ${chain}` : name
      if (isUnique(chain)) break
    }
    return chain
  }

  const find = (selector: string): Element | PageFailure => {
    try {
      return document.querySelector(selector) ?? { ok: false, error: `No element matches ${selector}` }
    } catch {
      return { ok: false, error: `Invalid selector: ${selector}` }
    }
  }

  const isFailure = (found: Element | PageFailure): found is PageFailure => !(found instanceof Element)
  const isDisabled = (element: Element) => element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true'

  return { squeeze, renderedText, isSecret, isVisible, labelOf, hasName, selectorOf, find, isFailure, isDisabled }
}

export type PageTools = ReturnType<typeof createPageTools>
