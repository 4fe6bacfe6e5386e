import { type Drag, type Point, watchDrags } from '../../ui/sorting/drag-gesture'
import { trashId } from './starter-items'

type StarterDrags = {
  onStart(): void
  /** `overId`: the starter or the trash that it was dropped on; null when the drag was given up. */
  onEnd(id: string, overId: string | null): void
}

const centreOf = ({ left, top, width, height }: DOMRect): Point => ({ x: left + width / 2, y: top + height / 2 })

/** Lets the chips of a row be dragged. Each carries `data-starter` with its id and `data-group`. Answers how to stop. */
export function watchStarterDrags(row: HTMLElement, { onStart, onEnd }: StarterDrags): () => void {
  function begin(pressed: Element, start: Point): Drag | null {
    const dragged = pressed.closest<HTMLElement>('[data-starter]')
    if (!dragged) return null
    const group = [...row.querySelectorAll<HTMLElement>(`[data-group="${dragged.dataset.group}"]`)]
    const places = group.map((chip) => chip.getBoundingClientRect())
    const from = group.indexOf(dragged)
    const home = centreOf(places[from]!)
    let overId: string | null = null
    dragged.dataset.dragged = ''
    onStart()
    return {
      axis: 'y',
      move({ x, y }) {
        const shift = { x: x - start.x, y: y - start.y }
        const trash = row.querySelector<HTMLElement>('[data-starter-trash]')
        const centres = [...places, ...(trash ? [trash.getBoundingClientRect()] : [])].map(centreOf)
        const distances = centres.map((centre) => Math.hypot(centre.x - home.x - shift.x, centre.y - home.y - shift.y))
        const nearest = distances.indexOf(Math.min(...distances))
        overId = group[nearest]?.dataset.starter ?? trashId
        trash?.toggleAttribute('data-over', overId === trashId)
        makeRoom(group, places, from, overId === trashId ? from : nearest)
        Object.assign(dragged.style, { translate: `${shift.x}px ${shift.y}px`, transition: '' })
      },
      end(isDropped) {
        delete dragged.dataset.dragged
        for (const { style } of group) Object.assign(style, { translate: '', transition: '' })
        onEnd(dragged.dataset.starter!, isDropped ? overId : null)
      },
    }
  }
  return watchDrags(row, begin)
}

/** The chips between the two places each take that of their neighbour. */
function makeRoom(chips: HTMLElement[], places: DOMRect[], from: number, to: number): void {
  chips.forEach(({ style }, index) => {
    const step = Number(index >= to && index < from) - Number(index > from && index <= to)
    const [own, next] = [places[index]!, places[index + step]!]
    style.transition = 'translate 200ms var(--ease-out)'
    style.translate = `${next.left - own.left}px ${next.top - own.top}px`
  })
}
