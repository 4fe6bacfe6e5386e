import type { PermissionReply } from '@opencode/client'
import { type RefObject, useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import { createStore } from 'zustand/vanilla'
import { isApplePlatform } from '../../../shell/shortcuts/platform-keys'
import { isImeComposing } from '../../../ui/ime-composing'
import { openLayers } from '../../../ui/open-layers'
import { isTerminalElement } from '../../../ui/terminal-element'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { swallowHeldKey } from '../../../ui/deliberate-press'
import { subscribeComposerTexts } from '../../composer/content/composer-texts'

export const replyBindings: Record<PermissionReply, string> = { once: 'alt+enter', always: 'alt+shift+enter', reject: 'alt+backspace' }

type Entry = { element: HTMLElement; offersAlways: boolean; onKey(reply: PermissionReply): void }

/** The requests that are drawn, the newest last. One press goes to one of them. */
const entries = createStore<readonly Entry[]>(() => [])

export function usePermissionKeys(ref: RefObject<HTMLElement | null>, offersAlways: boolean, onKey: Entry['onKey']): void {
  const handle = useEffectEvent(onKey)
  useEffect(() => {
    if (!ref.current) return undefined
    const entry: Entry = { element: ref.current, offersAlways, onKey: (reply) => handle(reply) }
    entries.setState((held) => [...held, entry], true)
    window.addEventListener('keydown', routeKey, true)
    return () => {
      entries.setState((held) => held.filter((other) => other !== entry), true)
      if (entries.getState().length === 0) window.removeEventListener('keydown', routeKey, true)
    }
  }, [ref, offersAlways])
}

function routeKey(event: KeyboardEvent): void {
  const reply = replyFor(event)
  const entry = reply && findAddressee(event.target instanceof Element ? event.target : document.body)
  if (!reply || !entry || (reply === 'always' && !entry.offersAlways)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (event.repeat) return
  swallowHeldKey()
  entry.onKey(reply)
}

function replyFor(event: KeyboardEvent): PermissionReply | null {
  if (!event.altKey || event.ctrlKey || event.metaKey || isImeComposing(event)) return null
  const reply = event.key === 'Enter' ? (event.shiftKey ? 'always' : 'once') : event.key === 'Backspace' && !event.shiftKey && 'reject'
  return reply && !isForText(reply, event.target) ? reply : null
}

/** On Apple's keyboards these keys begin a line and delete a word: whoever writes means no answer. */
function isForText(reply: PermissionReply, target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false
  if (isTerminalElement(target)) return true
  if (!isApplePlatform() || !isTextEntryTarget(target)) return false
  const isInput = target instanceof HTMLInputElement
  if (reply !== 'reject' && isInput) return false
  // A message begins with no empty line. A note or the message of a commit, beside the chat, may.
  if (reply !== 'reject' && !target.closest('[data-chat-input="true"]')) return true
  return isInput || target instanceof HTMLTextAreaElement ? target.value !== '' : !target.querySelector('.cm-placeholder')
}

/** Whether the key of a reply would give it now, where the focus is, to the request that `ref` is part of. */
export function useIsReplyKey(reply: PermissionReply, ref: RefObject<HTMLElement | null>): boolean {
  return useSyncExternalStore(followKeys, () => {
    const focused = document.activeElement ?? document.body
    return !isForText(reply, focused) && findAddressee(focused)?.element.contains(ref.current) === true
  })
}

function followKeys(onChange: () => void): () => void {
  const listeners = new AbortController()
  // What lay over the page gives the focus back just before it uncovers the requests.
  const lookSoon = () => requestAnimationFrame(onChange)
  for (const type of ['focusin', 'focusout', 'input']) window.addEventListener(type, lookSoon, { signal: listeners.signal })
  const stops = [subscribeComposerTexts(onChange), entries.subscribe(onChange)]
  return () => {
    listeners.abort()
    stops.forEach((stop) => stop())
  }
}

const pinnedColumnOf = (element: Element) => element.closest('[data-chat-column="pinned"]')

/** The request that has the focus, else the newest of the column in which the key was pressed. None behind a dialog or menu. */
function findAddressee(target: Element): Entry | undefined {
  const layer = target.closest(openLayers)
  // Whoever dictates sees what is asked above.
  const popup = layer?.matches('[data-covers-chat-input]') ? null : layer
  const reachable = entries.getState().filter(({ element }) => {
    const isCovered = (popup && !popup.contains(element)) || element.closest('[inert], [aria-hidden="true"]')
    return !isCovered && element.getClientRects().length > 0 && pinnedColumnOf(element) === pinnedColumnOf(target)
  })
  return reachable.find(({ element }) => element.contains(target)) ?? reachable.at(-1)
}
