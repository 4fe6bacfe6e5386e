import type { ReactNode } from 'react'

/** What a strip of tabs knows of each one. */
export type SortableTabItem = {
  id: string
  label: string
  /** Shown before the label, as in a path. */
  labelFolder?: string
  icon?: ReactNode
  /** Explains the tab, and names it where only its icon shows. */
  title?: string
  /** False: this one stays. */
  closable?: boolean
  closeLabel?: string
  /** Not settled yet; its label is set in italics. */
  preview?: boolean
}

export function tabText({ label, labelFolder }: SortableTabItem): string {
  return labelFolder ? `${labelFolder}/${label}` : label
}

const idAttribute = 'data-sortable-tab-id'

/** The element of a tab within its strip. */
export function findTabElement(list: HTMLElement | null, id: string | undefined): HTMLElement | null {
  const elements = list?.querySelectorAll<HTMLElement>(`[${idAttribute}]`) ?? []
  return [...elements].find((element) => element.getAttribute(idAttribute) === id) ?? null
}

/** The tab that an event happened in. */
export function tabIdOfTarget(target: EventTarget | null): string | null {
  return target instanceof Element ? (target.closest(`[${idAttribute}]`)?.getAttribute(idAttribute) ?? null) : null
}

/** As wide as the fading edge of a strip that scrolls. */
const edge = 32

/** Scrolls a strip just as far as it takes to see the tab, and nothing around the strip. */
export function showTab(list: HTMLElement | null, id: string | undefined): void {
  const tab = findTabElement(list, id)?.getBoundingClientRect()
  const view = list?.getBoundingClientRect()
  if (!list || !tab || !view) return
  const beyondLeft = tab.left - edge - view.left
  const beyondRight = tab.right + edge - view.right
  if (beyondLeft < 0) list.scrollLeft += beyondLeft
  else if (beyondRight > 0) list.scrollLeft += Math.min(beyondRight, beyondLeft)
}
