/*
 * Draws a popup's trigger while the library is still loading, and afterwards repeats the last
 * event that should have opened the popup. Trigger and library meet in a small store:
 * `EarlyTrigger` puts in its element and what it was asked for, and the root mounted beside it
 * puts in `lent`. From then on the same element is drawn with the lent props, and an effect plays
 * the missed event to the lent handler.
 */
import {
  cloneElement,
  isValidElement,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  type Ref,
  type SyntheticEvent,
} from 'react'
import { createStore, useStore } from 'zustand'
import { keepKeysAhead } from '../keys-ahead'
import { mergeProps } from '../merge-props'
import { useSharedRef } from '../shared-ref'
import { latePopups, type PopupLibrary } from './late-library'

export type PopupKind = 'Tooltip' | 'Menu' | 'ContextMenu' | 'Popover' | 'Select'

export type TriggerProps = Record<string, unknown> & { ref?: Ref<HTMLElement> }

type EarlyState = {
  element: HTMLElement | null
  /** What the trigger was given, and what the library's trigger makes of that. */
  asked: TriggerProps | null
  /**
   * Null until the library's trigger has rendered; this is what switches `EarlyTrigger` over.
   */
  lent: TriggerProps | null
  /**
   * A function, because the parts it draws with exist only once the library is there.
   */
  content: ((library: PopupLibrary) => ReactNode) | null
}

export const createEarlyPopup = () => createStore<EarlyState>(() => ({ element: null, asked: null, lent: null, content: null }))

export type EarlyPopup = ReturnType<typeof createEarlyPopup>

/** What a trigger is until the library is there, and the events that would open its popup. */
const beginnings: Record<PopupKind, { attributes?: object; opensBy: string[] }> = {
  // A tooltip that is switched off leaves its element as it is.
  Tooltip: { attributes: { disabled: undefined }, opensBy: ['onMouseMove', 'onFocus'] },
  Menu: { attributes: { 'aria-haspopup': 'menu', 'aria-expanded': false }, opensBy: ['onClick', 'onKeyDown'] },
  ContextMenu: { opensBy: ['onContextMenu'] },
  Popover: { attributes: { 'aria-haspopup': 'dialog', 'aria-expanded': false }, opensBy: ['onClick'] },
  Select: { attributes: { role: 'combobox', 'aria-haspopup': 'listbox', 'aria-expanded': false }, opensBy: ['onClick', 'onKeyDown'] },
}

type Handler = ((event: SyntheticEvent) => void) | undefined

/** A trigger that is drawn before the library has arrived. What would have opened its popup meanwhile does so then. */
export function EarlyTrigger({ kind, popup, props }: { kind: PopupKind; popup: EarlyPopup; props: TriggerProps }) {
  const lent = useStore(popup, (state) => state.lent)
  const missed = useRef<{ name: string; event: SyntheticEvent; letKeysGo?: () => void } | null>(null)
  useLayoutEffect(() => {
    // Ref, element and children stay with the trigger drawn here; the library's trigger is asked
    // only for behaviour.
    const { ref: _ref, render: _render, children: _children, ...asked } = props
    popup.setState({ asked })
  }, [popup, props])
  // Apart from the effect above, so that `lent` is cleared on unmount and not with each change of
  // the props.
  useLayoutEffect(() => () => popup.setState({ asked: null, lent: null }), [popup])
  useEffect(() => {
    const { element } = popup.getState()
    if (!lent || !missed.current || !element) return
    const { name, event, letKeysGo } = missed.current
    // Emptied before the replay: opening changes `lent`, which runs this effect again.
    missed.current = null
    // What is switched off by now opens nothing that would take the keys.
    if (!playAgain(event, element, lent[name] as Handler) || lent.disabled) letKeysGo?.()
  }, [popup, lent])
  // Gone before the library came: the keys must not stay held.
  useEffect(() => () => missed.current?.letKeysGo?.(), [])

  const keep = (name: string) => (event: SyntheticEvent) => {
    // Enter and the blank are let through, as a button turns them into a click, which is kept by
    // itself.
    const isOtherKey = event.type === 'keydown' && !/^Arrow(Up|Down)$/.test((event as KeyboardEvent).key)
    // Handlers written for the library may call this method, which a plain React event lacks.
    if (isOtherKey) return (props[name] as Handler)?.(Object.assign(event, { preventBaseUIHandler() {} }))
    // Has to happen now: by the time of the replay the browser's own menu would be open.
    if (event.type === 'contextmenu') event.preventDefault()
    // Only the latest event is kept, so the hold of the one before ends first.
    missed.current?.letKeysGo?.()
    missed.current = { name, event, letKeysGo: kind === 'Tooltip' ? undefined : keepKeysAhead(() => (missed.current = null)) }
    // A load that answers with nothing replays nothing, so the keys are let go.
    void latePopups.load().then((library) => library || missed.current?.letKeysGo?.())
  }
  // Options for the library, which must not end up as attributes of the element.
  const { render, children, delay: _delay, closeDelay: _closeDelay, closeOnClick: _closes, nativeButton: _native, ...own } = props
  const { attributes, opensBy } = beginnings[kind]
  const given = lent ?? { ...own, ...attributes, ...Object.fromEntries(opensBy.map((name) => [name, keep(name)])) }

  const ownElement = kind === 'ContextMenu' ? <div /> : <button type="button" />
  const element = (isValidElement(render) ? render : ownElement) as ReactElement<TriggerProps>
  const noteElement = useCallback((drawn: HTMLElement | null) => void (drawn && popup.setState({ element: drawn })), [popup])
  const ref = useSharedRef(useSharedRef(props.ref, element.props.ref), noteElement)
  // Both before and after the switch this is the same element type in the same place, so React
  // keeps the DOM node.
  return cloneElement(element, { ...mergeProps(element.props, given), ref, children: element.props.children ?? children })
}

/** Answers whether it still means something. */
function playAgain(event: SyntheticEvent, element: HTMLElement, handler: Handler): boolean {
  if (event.type === 'mousemove') {
    if (!element.matches(':hover')) return false
    element.dispatchEvent(new MouseEvent('mouseenter'))
  }
  // The focus has moved on meanwhile, and a popup would take it away from there.
  if ((event.type === 'focus' || event.type === 'keydown') && !element.contains(document.activeElement)) return false
  // React empties `currentTarget` once its dispatch is over.
  handler?.(Object.assign(event, { currentTarget: element }))
  return true
}
