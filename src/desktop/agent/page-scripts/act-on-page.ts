/*
 * Presses, fills in and scrolls a page from within, with events and DOM calls. Each function is
 * handed its tools and parameters, because its text runs alone in the page and reaches nothing
 * else but what the browser offers. A target that can't be used comes back as a value with `ok:
 * false` and an error, before anything on the page has changed. Clicking and typing describe their
 * element before they touch it, since the page's own handlers may rename or remove it; scrolling
 * answers later, once the page has had time to move.
 */
import type { PageTools } from './page-tools'

/** Presses an element, named by its selector or by what stands on it, with all that a mouse would cause. */
export function clickElement(tools: PageTools, { selector, text }: { selector: string; text: string }) {
  const findByText = () => {
    const wanted = tools.squeeze(text).toLowerCase()
    const clickable =
      'a, button, [role="button"], [role="link"], [role="tab"], [role="menuitem"], input[type="submit"], input[type="button"], summary, label'
    // Labels and candidates share their indexes, so hidden elements have to go before the labels
    // are read.
    const candidates = [...document.querySelectorAll(clickable)].filter(tools.isVisible)
    const labels = candidates.map((element) => tools.squeeze(tools.labelOf(element)).toLowerCase())
    const exact = labels.indexOf(wanted)
    // An exact label wins over an earlier partial one: with "save as" and "save" on the page,
    // "save" takes the second. Every string includes the empty one, hence the test before the
    // partial search.
    const place = exact >= 0 ? exact : labels.findIndex((label) => wanted !== '' && label.includes(wanted))
    // When nothing fits, the place is -1, which holds no candidate, and the failure is returned
    // instead.
    return candidates[place] ?? ({ ok: false, error: `No clickable element has the label ${text}` } as const)
  }
  const target = selector ? tools.find(selector) : findByText()
  if (tools.isFailure(target)) return target
  if (tools.isDisabled(target)) return { ok: false, error: 'Element is disabled' }
  const answer = { ok: true, clicked: tools.selectorOf(target), label: tools.labelOf(target) }

  target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  // Measured after the scroll, because events and `elementFromPoint` count from the window's
  // corner. A box at x 100 that is 40 wide is pressed at 120.
  const box = target.getBoundingClientRect()
  const [clientX, clientY] = [box.x + box.width / 2, box.y + box.height / 2]
  /** What lies in the middle of it: an icon on the button, for instance. */
  const underPointer = () => {
    // Null when something else covers the middle, such as a banner; the callers then fall back to
    // the element itself.
    const top = document.elementFromPoint(clientX, clientY)
    return top && target.contains(top) ? top : null
  }
  const point = { clientX, clientY, button: 0, detail: 1, bubbles: true, cancelable: true, composed: true, view: window }
  // In browsers the enter events don't bubble and can't be cancelled, unlike the over events.
  const alone = { bubbles: false, cancelable: false }
  const pointer = { pointerId: 1, pointerType: 'mouse', isPrimary: true }
  const sendPointer = (to: Element, type: string, more = {}) => to.dispatchEvent(new PointerEvent(type, { ...point, ...pointer, ...more }))
  const sendMouse = (to: Element, type: string, more = {}) => to.dispatchEvent(new MouseEvent(type, { ...point, ...more }))

  const pressed = underPointer() ?? target
  sendPointer(pressed, 'pointerover')
  sendPointer(pressed, 'pointerenter', alone)
  sendMouse(pressed, 'mouseover')
  sendMouse(pressed, 'mouseenter', alone)
  // False when a handler prevents the default. As with a real mouse, mousedown and mouseup are
  // then left out, while the click still follows.
  const hasMouse = sendPointer(pressed, 'pointerdown', { buttons: 1 })
  const mayFocus = !hasMouse || sendMouse(pressed, 'mousedown', { buttons: 1 })
  if (mayFocus) {
    const focusable = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]:not([contenteditable="false"])'
    // Events made by a script move no focus, so this does it: the nearest focusable element around
    // the pressed one gets it, and a press elsewhere takes it from whatever had it. Only a
    // prevented mousedown stops this.
    const field = pressed.closest<HTMLElement>(focusable)
    if (field && !tools.isDisabled(field)) field.focus({ preventScroll: true })
    else if (document.activeElement !== document.body) (document.activeElement as HTMLElement | null)?.blur?.()
  }
  // The press may have moved things.
  const released = underPointer() ?? (target.isConnected ? target : pressed)
  sendPointer(released, 'pointerup')
  if (hasMouse) sendMouse(released, 'mouseup')
  let clicked: Element = released
  // A click belongs to the nearest element that holds both the place of the press and that of the
  // release: pressed on a button's icon and released on its text, it goes to the button. If the
  // pressed element has left the page there is no such ancestor, and the released one gets the
  // click.
  while (pressed.isConnected && !clicked.contains(pressed) && clicked.parentElement) clicked = clicked.parentElement
  sendMouse(clicked, 'click')
  return answer
}

/** Replaces what a field holds, or chooses in a list. */
export function typeIntoField(tools: PageTools, { selector, value, submit }: { selector: string; value: string; submit: boolean }) {
  const field = tools.find(selector)
  if (tools.isFailure(field)) return field
  const isList = field instanceof HTMLSelectElement
  const isInput = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  const isEditable = (field as HTMLElement).isContentEditable
  const withoutText = ['button', 'checkbox', 'file', 'hidden', 'image', 'radio', 'reset', 'submit']
  // A textarea passes, as its type is "textarea"; of the inputs, those that take no typed text are
  // turned away.
  if (!isEditable && !isList && (!isInput || withoutText.includes(field.type)))
    return { ok: false, error: `${selector} is not a text field` }
  if ((isInput && field.readOnly) || ((isInput || isList) && tools.isDisabled(field))) return { ok: false, error: 'Field is not editable' }
  const wanted = tools.squeeze(value).toLowerCase()
  const options = isList ? [...field.options].filter((option) => !tools.isDisabled(option)) : []
  // The exact value goes first, then the label regardless of case and spacing: an option with
  // value "de" and label "Germany" is found by "de" or "germany". Disabled options were dropped
  // above, so asking for one fails like an unknown one.
  const option = options.find((one) => one.value === value) ?? options.find(({ label }) => tools.squeeze(label).toLowerCase() === wanted)
  if (isList && !option) return { ok: false, error: `${selector} has no option ${value}` }
  const answer = { ok: true, selector: tools.selectorOf(field) }

  field.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  ;(field as HTMLElement).focus({ preventScroll: true })
  if (option) {
    option.selected = true
  } else if (isInput) {
    // Frameworks put their own setter on the field, and would overlook the change.
    const kind = field instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement
    // The setter comes from the prototype of the field's own kind; that of an input throws when
    // called on a textarea.
    const set = Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set
    if (set) set.call(field, value)
    else field.value = value
  } else {
    field.textContent = value
  }
  // Setting a value by script fires nothing, so both events are sent by hand, and only once the
  // value is in place for handlers to read.
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: value }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
  if (submit) {
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true }
    const isLeft = field.dispatchEvent(new KeyboardEvent('keydown', enter))
    field.dispatchEvent(new KeyboardEvent('keyup', enter))
    // Where the page answers the key itself, it has sent already.
    const form = isLeft && field instanceof HTMLInputElement && field.isConnected ? field.form : null
    // A button without a type submits by default, so it counts too. In a textarea Enter only
    // starts a new line, which is why the form is null there.
    const button =
      form && ([...form.elements].find((element) => element.matches('[type="submit"], [type="image"], button:not([type])')) as HTMLElement)
    // Pressing the button runs its own click handlers too. Without one, `requestSubmit` still
    // validates the form and fires its submit event, which `submit` would not.
    if (button) button.click()
    else form?.requestSubmit()
  }
  return answer
}

export function scrollPage(tools: PageTools, { selector, direction }: { selector: string; direction: string }) {
  // Worked out anew at each call, since a page may grow while it scrolls. With 3000 pixels of page
  // in a window of 800 it is 2200, and 0 when everything fits.
  const last = () => Math.max(0, document.documentElement.scrollHeight - innerHeight)
  const settle = (extra: object) =>
    new Promise((resolve) => {
      let isDone = false
      const finish = () => {
        // Frames and timer both end here; the first to come gives the answer.
        if (isDone) return
        isDone = true
        // Scroll positions can be fractions, so one pixel of tolerance counts: 2199.4 of 2200 is
        // the bottom.
        const place = { scrollY: Math.round(scrollY), maxScrollY: Math.round(last()), atTop: scrollY <= 1, atBottom: scrollY >= last() - 1 }
        resolve({ ok: true, ...place, ...extra })
      }
      requestAnimationFrame(() => requestAnimationFrame(finish))
      // A page that nobody sees gets no frames.
      setTimeout(finish, 100)
    })
  if (selector) {
    const element = tools.find(selector)
    if (tools.isFailure(element)) return element
    element.scrollIntoView({ block: 'center', behavior: 'instant' })
    return settle({ scrolledTo: tools.selectorOf(element) })
  }
  // Part of the old view stays visible as a link to the new one: a window of 800 moves by 680 and
  // keeps 120.
  const step = Math.round(innerHeight * 0.85)
  // The browser stops at the ends by itself: going up from 100 may ask for -580 and arrives at 0.
  // Since 0 is a real target, only undefined means an unknown direction.
  const top = { down: scrollY + step, up: scrollY - step, top: 0, bottom: last() }[direction]
  if (top === undefined) return { ok: false, error: `Unknown scroll direction: ${direction}` }
  scrollTo({ top, behavior: 'instant' })
  return settle({ direction })
}
