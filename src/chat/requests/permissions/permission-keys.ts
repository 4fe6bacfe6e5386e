import type { PermissionReply } from '@opencode/client'
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { isApplePlatform } from '../../../shell/shortcuts/platform-keys'
import { isImeComposing } from '../../../ui/ime-composing'
import { openLayers } from '../../../ui/open-layers'
import { isTerminalElement } from '../../../ui/terminal-element'
import { swallowHeldKey } from '../../../ui/deliberate-press'

export const replyBindings: Record<PermissionReply, string> = { once: 'alt+enter', always: 'alt+shift+enter', reject: 'alt+backspace' }

type Entry = { element: HTMLElement; offersAlways: boolean; onKey(reply: PermissionReply): void }

/** The requests that are drawn, the newest last. One press goes to one of them. */
const entries: Entry[] = []

export function usePermissionKeys(ref: RefObject<HTMLElement | null>, offersAlways: boolean, onKey: Entry['onKey']): void {
  const handle = useEffectEvent(onKey)
  useEffect(() => {
    if (!ref.current) return undefined
    const entry: Entry = { element: ref.current, offersAlways, onKey: (reply) => handle(reply) }
    entries.push(entry)
    window.addEventListener('keydown', routeKey, true)
    return () => {
      entries.splice(entries.indexOf(entry), 1)
      if (entries.length === 0) window.removeEventListener('keydown', routeKey, true)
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
  if (event.target instanceof Element && isTerminalElement(event.target)) return null
  if (event.key === 'Enter') return beginsLine(event) ? null : event.shiftKey ? 'always' : 'once'
  return event.key === 'Backspace' && !event.shiftKey && !deletesWord(event) ? 'reject' : null
}

/** On Apple's keyboards these keys delete a word: whoever corrects a text means no answer. */
function deletesWord({ target }: KeyboardEvent): boolean {
  if (!isApplePlatform() || !(target instanceof HTMLElement)) return false
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return target.value !== ''
  return target.isContentEditable && !target.querySelector('.cm-placeholder')
}

/** So they do on Apple's keyboards, in whatever is written beside the chat: a commit message, a note. */
function beginsLine({ target }: KeyboardEvent): boolean {
  if (!isApplePlatform() || !(target instanceof HTMLElement) || target.closest('[data-chat-input="true"]')) return false
  return target instanceof HTMLTextAreaElement || target.isContentEditable
}

const pinnedColumnOf = (element: Element) => element.closest('[data-chat-column="pinned"]')

/** The request that has the focus, else the newest of the column in which the key was pressed. None behind a dialog or menu. */
function findAddressee(target: Element): Entry | undefined {
  const layer = target.closest(openLayers)
  // Whoever dictates sees what is asked above.
  const popup = layer?.matches('[data-covers-chat-input]') ? null : layer
  const reachable = entries.filter(({ element }) => {
    const isCovered = (popup && !popup.contains(element)) || element.closest('[inert], [aria-hidden="true"]')
    return !isCovered && element.getClientRects().length > 0 && pinnedColumnOf(element) === pinnedColumnOf(target)
  })
  return reachable.find(({ element }) => element.contains(target)) ?? reachable.at(-1)
}
