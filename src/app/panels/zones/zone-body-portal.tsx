import { useLayoutEffect, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { ContextZone } from '../../../shell/context-panel/context-surfaces'
import { useZoneElements } from './zone-elements-store'

/** Draws its children in a zone. When the zone changes they move there as they are: nothing in them starts again. */
export function ZoneBodyPortal({ zone, children }: { zone: ContextZone; children: ReactNode }) {
  const [node] = useState(createNode)
  return (
    <>
      {/* Comes first, so that the children find themselves in the page when they measure it. */}
      <Placement node={node} zone={zone} />
      {createPortal(children, node)}
      {/* Comes last, so that they are still in the page when they note where somebody was. */}
      <Removal node={node} />
    </>
  )
}

function createNode(): HTMLElement {
  const node = document.createElement('div')
  // Adds no box of its own between the zone and what it shows.
  node.style.display = 'contents'
  return node
}

function Placement({ node, zone }: { node: HTMLElement; zone: ContextZone }) {
  const body = useZoneElements((state) => state.body[zone])
  useLayoutEffect(() => {
    // With the first picture the zone names its element only after this view was drawn.
    moveKeepingFocus(node, body ?? useZoneElements.getState().body[zone] ?? null)
  }, [node, zone, body])
  return null
}

function Removal({ node }: { node: HTMLElement }) {
  useLayoutEffect(() => () => node.remove(), [node])
  return null
}

type MovingElement = HTMLElement & { moveBefore?: (node: Node, child: Node | null) => void }

function moveKeepingFocus(node: HTMLElement, target: MovingElement | null): void {
  if (!target) return node.remove()
  if (node.parentNode === target) return
  const focused = document.activeElement
  // Frames, players and editors keep their state only in a move that browsers know as one.
  if (target.moveBefore && node.isConnected) target.moveBefore(node, null)
  else target.append(node)
  if (focused instanceof HTMLElement && node.contains(focused) && document.activeElement !== focused) {
    focused.focus({ preventScroll: true })
  }
}
