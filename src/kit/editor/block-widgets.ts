import { type ChangeDesc, type Extension, type Range, StateField, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view'
import type { ReactNode } from 'react'

export type BlockWidget = {
  id: string
  /** Counted from 1. */
  afterLine: number
  content: ReactNode
}

/** The elements that the widgets' content is rendered into, one for each id for as long as the editor lives. */
export type WidgetPlaces = Map<string, HTMLElement>

export function placeOfWidget(places: WidgetPlaces, id: string): HTMLElement {
  const place = places.get(id) ?? document.createElement('div')
  place.className = 'mv-block-widget'
  place.dataset.widgetId = id
  places.set(id, place)
  return place
}

/** The editor has to know when content changes its height. */
const observers = new WeakMap<HTMLElement, ResizeObserver>()

class HostWidget extends WidgetType {
  constructor(
    private readonly id: string,
    private readonly place: HTMLElement,
  ) {
    super()
  }

  override eq(other: HostWidget): boolean {
    return other.id === this.id
  }

  override toDOM(view: EditorView): HTMLElement {
    const observer = new ResizeObserver(() => view.requestMeasure())
    observer.observe(this.place)
    observers.set(this.place, observer)
    return this.place
  }

  override destroy(place: HTMLElement): void {
    observers.get(place)?.disconnect()
  }
}

/**
 * Below the line that ends there, so above the next one if there is one: a widget that stands behind the end of its line takes the line
 * break with it when somebody types there.
 */
function placeBelow(widget: WidgetType, lineEnd: number, doc: Text): Range<Decoration> {
  const isLast = lineEnd === doc.length
  return Decoration.widget({ widget, block: true, side: isLast ? 1 : -1 }).range(isLast ? lineEnd : lineEnd + 1)
}

/** Widgets stay when their lines are replaced: somebody may be writing in one. */
function moveAlong(set: DecorationSet, changes: ChangeDesc, doc: Text): DecorationSet {
  const moved: Range<Decoration>[] = []
  for (const place = set.iter(); place.value; place.next()) {
    const { widget, side } = place.value.spec as { widget: WidgetType; side: number }
    const lineEnd = side < 0 ? place.from - 1 : place.from
    moved.push(placeBelow(widget, doc.lineAt(changes.mapPos(lineEnd, -1)).to, doc))
  }
  return Decoration.set(moved)
}

/** Puts the places of the widgets below their lines, with which they move until there are others. */
export function blockWidgets(widgets: readonly BlockWidget[], places: WidgetPlaces): Extension {
  if (widgets.length === 0) return []
  return StateField.define<DecorationSet>({
    create: ({ doc }) =>
      Decoration.set(
        widgets
          .filter(({ afterLine }) => afterLine >= 1 && afterLine <= doc.lines)
          .toSorted((one, other) => one.afterLine - other.afterLine)
          .map(({ id, afterLine }) => placeBelow(new HostWidget(id, placeOfWidget(places, id)), doc.line(afterLine).to, doc)),
      ),
    update: (set, { changes, state }) => (changes.empty ? set : moveAlong(set, changes, state.doc)),
    provide: (field) => EditorView.decorations.from(field),
  })
}
