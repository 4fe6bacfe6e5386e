/*
 * Puts a layer over a page on which a person picks elements, frames areas, draws and comments, and
 * resolves once with the outcome. Pointer and key handlers change the marks, the current shape or
 * the hovered element, then call show, which redraws everything from that state. After a change
 * keep also writes marks and words to session storage, from where a marking started after a reload
 * takes them. Submitting answers with the marks as places in the window; leaving answers with the
 * stored form as text, or null when there is nothing.
 */
import type { PageTools } from '../agent/page-scripts/page-tools'

export type MarkingTheme = Record<'colorScheme' | 'primary' | 'onPrimary' | 'surface' | 'border' | 'text' | 'mutedText', string>
export type MarkingLabels = Record<'element' | 'region' | 'draw' | 'moveUp' | 'moveDown' | 'placeholder' | 'submit', string>

/**
 * What differs from one start of the script to the next, while theme and labels stay the same.
 */
export type MarkingState = {
  isFocused: boolean
  /** In which the window draws the page. */
  scale: number
  /** What an earlier marking has answered, or nothing. Null: the page has loaded again, and kept it. */
  left: string | null
}

/**
 * Lets a person mark a page: pick elements, frame areas, draw, and say something about it. Runs in the page, so it uses nothing from outside
 * itself. Answers what was marked, by places in the window; when they left without, the text that brings it back
 * as `left`, or null.
 */
export function markPage(
  tools: PageTools,
  { theme, labels, isFocused, scale, left }: { theme: MarkingTheme; labels: MarkingLabels } & MarkingState,
): Promise<unknown> {
  // Names the host element and the storage entry alike. The script in leaveMarking finds the host
  // by the same id, so both have to change together.
  const hostId = 'morvalen-marking'
  document.getElementById(hostId)?.remove()
  type Point = { x: number; y: number }
  type MarkedElement = { kind: 'element'; element?: Element; selector: string; words: string }
  // Regions and strokes keep points of the page. An element keeps no place, only what is needed to
  // find it again; its box is measured whenever it is drawn.
  type Mark = MarkedElement | { kind: 'region'; from: Point; to: Point } | { kind: 'stroke'; points: Point[] }
  const longestValue = 200

  const host = document.createElement('div')
  host.id = hostId
  host.style.cssText = 'all:initial;position:fixed;inset:0;z-index:2147483647;'
  // The shadow root keeps the page's style rules off the form. Being closed, it is not handed out
  // through host.shadowRoot.
  const root = host.attachShadow({ mode: 'closed' })
  const make = <Name extends keyof HTMLElementTagNameMap>(name: Name, className: string, parent: Node = root) => {
    const element = document.createElement(name)
    element.className = className
    parent.appendChild(element)
    return element
  }
  const style = make('style', '')
  style.textContent = `
    * { box-sizing: border-box; font: 13px/1.4 system-ui, sans-serif; }
    :host { color-scheme: ${theme.colorScheme}; }
    .sheet { position: absolute; inset: 0; cursor: crosshair; touch-action: none; }
    svg { position: absolute; inset: 0; width: 100%; height: 100%; pointer-events: none; }
    svg > * { fill: ${theme.primary}; fill-opacity: .14; stroke: ${theme.primary}; stroke-width: 2; }
    svg > polyline { fill: none; stroke-width: 3; stroke-linecap: round; stroke-linejoin: round; }
    svg > .hint { fill-opacity: .06; stroke-dasharray: 4 3; }
    form { zoom: ${Math.max(1, 1 / scale)}; position: absolute; left: 50%; bottom: 16px; width: min(500px, calc(100% - 24px)); transform: translateX(-50%); padding: 8px;
      display: grid; gap: 8px; background: ${theme.surface}; color: ${theme.text}; border: 1px solid ${theme.border}; border-radius: 12px;
      box-shadow: 0 8px 28px rgb(0 0 0 / .22); }
    .move { text-decoration: overline; }
    .above { top: 16px; bottom: auto; }
    .above .move { text-decoration: underline; }
    .row { display: flex; gap: 4px; align-items: center; flex-wrap: wrap; }
    button { height: 28px; padding: 0 10px; border: 1px solid transparent; border-radius: 6px; background: none; color: ${theme.mutedText}; cursor: pointer; }
    button:hover { color: ${theme.text}; }
    button:focus-visible, textarea:focus-visible { outline: 2px solid ${theme.primary}; outline-offset: 1px; }
    button[aria-pressed=true] { border-color: ${theme.border}; color: ${theme.text}; }
    button[type=submit] { margin-inline-start: auto; background: ${theme.primary}; color: ${theme.onPrimary}; font-weight: 500; }
    button[type=submit]:disabled { opacity: .5; cursor: default; }
    textarea { width: 100%; min-height: 52px; resize: none; padding: 6px 8px; background: none; color: inherit; border: 1px solid ${theme.border}; border-radius: 6px; }`
  const sheet = make('div', 'sheet')
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  root.append(drawing)
  const form = make('form', '')
  const row = make('div', 'row', form)
  const comment = make('textarea', '', form)
  comment.placeholder = comment.ariaLabel = labels.placeholder
  let marks: Mark[] = []
  const store = (kept: string) => {
    try {
      if (kept) sessionStorage.setItem(hostId, kept)
      else sessionStorage.removeItem(hostId)
    } catch {
      // Some pages have no storage.
    }
  }
  // A reference to an element can't go into JSON, so that key is dropped and elementOf finds the
  // element again by its selector. The address tells later to which page the marks belong.
  const write = () =>
    JSON.stringify({ url: location.href, written: comment.value, marks }, (name, value) => (name === 'element' ? undefined : value))
  /** Pages that are being built load again at any time. What was marked and written outlives that. */
  const keep = () => store(write())
  // The page itself could have put words there, which the agent would take for the user's.
  if (left !== null) store(left)
  try {
    // A new marking passes an empty text, which becomes 'null' here and restores nothing. With
    // left as null the stored entry is read, and a missing one ends the same way.
    const kept = JSON.parse((left ?? sessionStorage.getItem(hostId)) || 'null')
    // On another page the words are still the user's, but the marks mean nothing.
    if (kept) [comment.value, marks] = [kept.written, left === null || kept.url === location.href ? kept.marks : []]
  } catch {
    // As above.
  }

  type Tool = 'element' | 'region' | 'draw'
  let tool: Tool = 'element'
  // The region or stroke being drawn. It joins marks when the pointer is released, so an
  // unfinished one is neither stored nor sent.
  let current: Mark | null = null
  let hovered: Element | null = null
  const buttons = (['element', 'region', 'draw'] as const).map((name) => {
    const button = make('button', '', row)
    button.type = 'button'
    button.textContent = labels[name]
    button.onclick = () => {
      tool = name
      hovered = null
      show()
    }
    return { name, button }
  })
  const submit = make('button', '', row)
  submit.type = 'submit'
  submit.textContent = labels.submit
  // What lies under the form can't be marked, and the end of a page can't be scrolled out from there.
  const move = make('button', 'move', row)
  move.type = 'button'
  move.onclick = () => {
    form.classList.toggle('above')
    show()
    comment.focus()
  }

  // Marks belong to places of the page, which may be scrolled.
  const onPage = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX + scrollX, y: clientY + scrollY })
  // With the page scrolled down by 300, a press at 100 in the window is kept as 400. Once scrolled
  // to 350, the same point is drawn at 50.
  const inWindow = ({ x, y }: Point): Point => ({ x: Math.round(x - scrollX), y: Math.round(y - scrollY) })
  const wordsOf = ({ textContent }: Element) => (textContent ?? '').slice(0, longestValue)
  /** The page may have made it anew. Where several fit by now, or another stands in its place, nobody knows which one was meant. */
  const elementOf = (mark: MarkedElement) => {
    if (mark.element?.isConnected) return mark.element
    const [found, ...others] = document.querySelectorAll(mark.selector)
    // A selector that counts positions fits whatever stands there now, so for those the words have
    // to agree as well. The others only need to have a single match.
    const isSame = found && others.length === 0 && (!mark.selector.includes(':nth-of-type') || wordsOf(found) === mark.words)
    return isSame ? (mark.element = found) : undefined
  }
  const boxOfElement = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) }
  }
  const boxOf = (mark: { from: Point; to: Point }) => {
    const [from, to] = [inWindow(mark.from), inWindow(mark.to)]
    // A drag may go up or to the left. From 300, 200 to 100, 250 gives x 100, y 200, width 200 and
    // height 50, never a negative size.
    return { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y), width: Math.abs(to.x - from.x), height: Math.abs(to.y - from.y) }
  }
  const shapeOf = (mark: Mark) => {
    if (mark.kind === 'region') return boxOf(mark)
    // One flat list, because as a string it becomes "x,y,x,y", which a polyline takes as its
    // points.
    if (mark.kind === 'stroke') return { points: mark.points.map(inWindow).flatMap(({ x, y }) => [x, y]) }
    const element = elementOf(mark)
    // Undefined when the element can't be found. draw then leaves it out, but the mark stays in
    // the list and shows again if the element returns.
    return element && boxOfElement(element)
  }
  const draw = (attributes: ReturnType<typeof shapeOf>, className = '') => {
    if (!attributes) return
    const shape = document.createElementNS('http://www.w3.org/2000/svg', 'points' in attributes ? 'polyline' : 'rect')
    for (const [name, value] of Object.entries(attributes)) shape.setAttribute(name, String(value))
    shape.setAttribute('class', className)
    drawing.append(shape)
  }
  const show = () => {
    drawing.replaceChildren()
    for (const mark of marks) draw(shapeOf(mark))
    if (current) draw(shapeOf(current))
    if (hovered) draw(boxOfElement(hovered), 'hint')
    for (const { name, button } of buttons) button.ariaPressed = String(name === tool)
    const isAbove = form.classList.contains('above')
    move.textContent = isAbove ? '↓' : '↑'
    move.title = move.ariaLabel = isAbove ? labels.moveDown : labels.moveUp
    // More than a matter of looks: giveUp and onsubmit read this to learn whether there is
    // anything to hand over. A change to marks or words therefore has to be followed by show.
    submit.disabled = marks.length === 0 && comment.value.trim() === ''
  }
  // The layer covers the whole window, and from outside its shadow root it is reported as the
  // host. The first hit that is not the host is what the user sees below it.
  const findBelow = ({ clientX, clientY }: MouseEvent) =>
    document.elementsFromPoint(clientX, clientY).find((element) => element !== host) ?? null

  sheet.onpointermove = (event) => {
    // The end point is replaced and not altered, because at the start of a drag it is the same
    // object as from.
    if (current?.kind === 'region') current.to = onPage(event)
    else if (current?.kind === 'stroke') current.points.push(onPage(event))
    else if (tool === 'element') hovered = findBelow(event)
    else return
    show()
  }
  sheet.onpointerdown = (event) => {
    event.preventDefault()
    // The drag goes on being reported to the sheet even when the pointer passes over the form.
    sheet.setPointerCapture(event.pointerId)
    const at = onPage(event)
    if (tool === 'region') current = { kind: 'region', from: at, to: at }
    if (tool === 'draw') current = { kind: 'stroke', points: [at] }
  }
  sheet.onpointerup = (event) => {
    const element = tool === 'element' ? findBelow(event) : null
    // A second click on a marked element takes its mark off again. elementOf is used for the
    // comparison, so this also works for marks restored after a reload.
    const marked = element ? marks.findIndex((mark) => mark.kind === 'element' && elementOf(mark) === element) : -1
    if (marked >= 0) marks.splice(marked, 1)
    else if (element) marks.push({ kind: 'element', element, selector: tools.selectorOf(element), words: wordsOf(element) })
    // Drops what a mere click leaves behind. A region goes only when both sides are under 4: 3 by
    // 3 is dropped, 3 by 40 is kept. A stroke needs at least two points.
    const isSmall =
      current?.kind === 'region'
        ? boxOf(current).width < 4 && boxOf(current).height < 4
        : current?.kind === 'stroke' && current.points.length < 2
    if (current && !isSmall) marks.push(current)
    current = null
    keep()
    show()
    comment.focus()
  }
  sheet.onpointerleave = () => {
    hovered = null
    show()
  }
  comment.oninput = () => {
    keep()
    show()
  }

  const describe = (element: Element) => {
    const computed = getComputedStyle(element)
    const line: Element[] = []
    // The element and up to seven ancestors, outermost first. path lists the whole line, ancestry
    // leaves out the element itself.
    for (let step: Element | null = element; step && line.length < 8; step = step.parentElement) line.unshift(step)
    const nameInCode = (step: Element) =>
      step.localName +
      (step.id && `#${step.id}`) +
      [...step.classList]
        .slice(0, 4)
        .map((name) => `.${name}`)
        .join('')
    // Inline styles are left out, and so is the value attribute of fields that tools.isSecret
    // reports.
    const attributes = [...element.attributes].filter(({ name }) => name !== 'style' && (name !== 'value' || !tools.isSecret(element)))
    return {
      tag: element.localName,
      text: tools.renderedText(element).slice(0, 500),
      selector: tools.selectorOf(element),
      path: line.map(({ localName }) => localName).join(' > '),
      ancestry: line.slice(0, -1).map((step) => nameInCode(step).slice(0, longestValue)),
      attributes: Object.fromEntries(attributes.map(({ name, value }) => [name, value.slice(0, longestValue)])),
      styles: Object.fromEntries(
        ['display', 'position', 'font', 'color', 'background-color'].map((name) => [
          name,
          computed.getPropertyValue(name).slice(0, longestValue),
        ]),
      ),
      bounds: boxOfElement(element),
    }
  }

  return new Promise((resolve) => {
    // The one way out, for submitting and for leaving. The stored entry is cleared so that a later
    // marking does not take it up. The listeners are removed with the same capture flag as they
    // were added with, or they would stay.
    const leave = (answer: unknown) => {
      host.remove()
      store('')
      removeEventListener('scroll', show, true)
      removeEventListener('keydown', pressKey, true)
      resolve(answer)
    }
    // With no marks and no words there is nothing to bring back, so the answer is null.
    const giveUp = () => leave(submit.disabled ? null : write())
    const pressKey = (event: KeyboardEvent) => {
      // Key events that scripts of the page dispatch are ignored; only those of the user's
      // keyboard can end the marking.
      if (!event.isTrusted) return
      if (event.key === 'Escape') giveUp()
      else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) form.requestSubmit()
      else return
      // Reached only for the keys handled above. The page does not get to act on them too, for
      // instance by closing a dialog on Escape.
      event.preventDefault()
      event.stopPropagation()
    }
    form.onsubmit = (event) => {
      event.preventDefault()
      // Needed although the button is disabled, because requestSubmit from the keyboard fires this
      // event all the same.
      if (submit.disabled) return
      // Places are worked out now, for the scroll position at this moment, which the capture that
      // follows is to match. Elements that can't be found any more are left out.
      leave({
        pageUrl: location.href,
        pageTitle: document.title,
        viewport: { width: innerWidth, height: innerHeight },
        devicePixelRatio,
        comment: comment.value.trim(),
        elements: marks.flatMap((mark) => (mark.kind === 'element' ? (elementOf(mark) ?? []) : [])).map(describe),
        regions: marks.flatMap((mark) => (mark.kind === 'region' ? boxOf(mark) : [])),
        strokes: marks.flatMap((mark) => (mark.kind === 'stroke' ? [mark.points.map(inWindow)] : [])),
      })
    }
    // Scroll events of inner areas don't bubble, but they do pass here in the capture phase, so
    // marks follow their elements there as well.
    addEventListener('scroll', show, true)
    addEventListener('keydown', pressKey, true)
    // Called off from outside.
    host.addEventListener('morvalen-leave', giveUp)
    document.documentElement.append(host)
    // Draws what was restored and sets the state of the submit button before the first input.
    show()
    if (isFocused) comment.focus()
  })
}

/** Takes the marking off the page again. */
export const leaveMarking = `document.getElementById('morvalen-marking')?.dispatchEvent(new Event('morvalen-leave'))`
