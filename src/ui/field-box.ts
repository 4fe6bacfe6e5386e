import { goOnAtEnd, isTextEntryTarget } from './text-entry'

// Boxes that look like one field, in which the field itself takes up only a part. Letters that nobody has the focus for go into the
// chat's message.

export type MousePress = Pick<MouseEvent, 'currentTarget' | 'target' | 'defaultPrevented' | 'preventDefault'>

const fields = 'textarea, input, [contenteditable="true"]'

/** What a press beside the field can be meant for. Notices, paragraphs and lists can be selected. */
const others = `${fields}, select, button, a, label, p, ul, [role="alert"], [role="separator"]`

/** For `onMouseDown` of such a box: a press beside the field goes into it, behind what is written there. */
export function pressIntoField(event: MousePress): void {
  const { target, currentTarget: box } = event
  // What a menu or dialog of the box is pressed for comes here, too.
  if (!(target instanceof Element) || !(box instanceof Element) || !box.contains(target)) return
  // So does the second half of a double click on a button that can't be pressed any more.
  if (event.defaultPrevented || box.contains(target.closest(others))) return
  event.preventDefault()
  focusEnd(findFieldBeside(target, box))
}

/**
 * The same around a field and its buttons: they leave the focus with the field, disabled ones too, on which a press falls through.
 * Safari gives it to no button that is pressed.
 */
export function keepFocusInside(event: MousePress): void {
  const { target, currentTarget } = event
  if (!(target instanceof Element) || !(currentTarget instanceof Element) || isTextEntryTarget(target)) return
  pressIntoField(event)
  event.preventDefault()
  if (!currentTarget.contains(document.activeElement)) target.closest('button')?.focus({ preventScroll: true })
}

/** Of several nobody knows which one is meant. */
function findFieldBeside(place: Element, box: Element): HTMLElement | null {
  const [field, another] = place.querySelectorAll<HTMLElement>(fields)
  if (field) return another ? null : field
  return place === box || !place.parentElement ? null : findFieldBeside(place.parentElement, box)
}

function focusEnd(field: HTMLElement | null): void {
  if (!field || field === document.activeElement) return
  field.focus({ preventScroll: true })
  // In a text that was there from the beginning it stands at the start. Editors keep it themselves.
  if (field instanceof HTMLTextAreaElement) goOnAtEnd(field)
}
