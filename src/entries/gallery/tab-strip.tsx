/*
 * Shows the sortable tab strip as document tabs, as a strip of fifty, as tabs sharing the width
 * and as pills. The strip is controlled, so something must own the tabs: useTabs does so where
 * tabs can be closed and reordered, and Switch where only the active tab changes. In the documents
 * section a pointer position kept in a ref decides whether a dragged tab has left the strip.
 * Closing and reordering change local state only, and the sample lists themselves are never
 * modified.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../ui/button'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { Icon, type IconName } from '../../ui/icons/icon'
import type { SortableTabItem } from '../../ui/tabs/sortable-tab-item'
import { SortableTabsStrip, type SortableTabsStripProps } from '../../ui/tabs/sortable-tab-strip'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Tabs',
  sections: [
    { title: 'Documents', render: Documents },
    { title: 'Fifty', render: ManyTabs },
    { title: 'Sharing the width', render: Views },
    { title: 'Pills', render: Pills },
    { title: 'Pills with icons', render: IconPills },
  ],
}

/**
 * Called while the module loads, to fill the lists below. It has to remain a function declaration
 * or be defined above them.
 */
function icon(name: IconName) {
  return <Icon name={name} className="size-3.5" />
}

/**
 * Each entry differs in one respect: a folder beside the label, a preview tab, no icon, or not
 * closable. Documents checks for the id 'terminal', so keep the two in step.
 */
const documents: SortableTabItem[] = [
  { id: 'upload', label: 'upload.ts', icon: icon('file-code') },
  { id: 'errors', label: 'errors.ts', labelFolder: 'storage', icon: icon('file-code') },
  { id: 'readme', label: 'README.md', icon: icon('file-text'), preview: true },
  { id: 'notes', label: 'Notes' },
  { id: 'terminal', label: 'Terminal', icon: icon('terminal-box'), closable: false },
]

/** Keeps the tabs as an owner would. */
function useTabs(initial: SortableTabItem[]) {
  const [items, setItems] = useState(initial)
  // Starts on the first tab, or undefined if the list is empty. As with the items, later changes
  // of the initial list are ignored.
  const [activeId, setActiveId] = useState(initial[0]?.id)
  const close = (id: string) => {
    // Taken before the tab is removed, because the same index in the shortened list is the tab
    // that was to its right.
    const index = items.findIndex((item) => item.id === id)
    const others = items.filter((item) => item.id !== id)
    setItems(others)
    // Closing the active tab selects its right neighbour, or the last tab if there is none. With
    // a, b, c, closing b looks at index 1 of a, c and selects c. Closing c finds nothing at index
    // 2 and selects b. Closing the only tab leaves undefined, and closing an inactive tab changes
    // no selection.
    if (id === activeId) setActiveId((others[index] ?? others.at(-1))?.id)
  }
  const reorder = (draggedId: string, overId: string) => {
    const dragged = items.find((item) => item.id === draggedId)
    // The place is counted with the dragged tab still in the list, but used after it is taken out,
    // so the tab lands exactly where the other one was. With a, b, c, d, dragging a onto c gives
    // place 2 and b, c, a, d; dragging d onto b gives place 1 and a, d, b, c. The id must be in
    // the list, as -1 would count from the end.
    const place = items.findIndex((item) => item.id === overId)
    if (dragged) setItems(items.filter((item) => item !== dragged).toSpliced(place, 0, dragged))
  }
  // The names are those of the strip's props, so callers can spread the whole object into it.
  return { items, activeId, onSelect: setActiveId, onClose: close, onReorder: reorder }
}

/**
 * Follows the pointer in a ref and not in state, so moving it causes no render. Callers must read
 * current at the moment they need it; it is 0, 0 until the first move.
 */
function usePointer() {
  const pointer = useRef({ x: 0, y: 0 })
  useEffect(() => {
    const follow = ({ clientX: x, clientY: y }: PointerEvent) => void (pointer.current = { x, y })
    window.addEventListener('pointermove', follow)
    return () => window.removeEventListener('pointermove', follow)
  }, [])
  return pointer
}

function Documents() {
  const tabs = useTabs(documents)
  const [news, setNews] = useState('Nothing yet')
  const pointer = usePointer()
  return (
    <div className="flex flex-col gap-3">
      <div className="border-b">
        <SortableTabsStrip
          {...tabs}
          className="h-9"
          onDoubleClickTab={(id) => setNews(`${id} was pressed twice`)}
          onTabDragOut={(id, isOutside) => ({
            cancel: () => setNews(`${id} stays`),
            finish: () => {
              // Reads the pointer only now, when the drag ends, and not when it began. The answer
              // is used twice, for the message and as the result told to the strip. The tab itself
              // is not removed from the items here.
              const isOut = isOutside(pointer.current)
              if (isOut) setNews(`${id} was dragged out`)
              return isOut
            },
          })}
          tabContextMenu={({ id, allIds, close }) =>
            id !== 'terminal' && (
              <>
                <DropdownMenuItem onSelect={close}>Close</DropdownMenuItem>
                <DropdownMenuItem disabled={allIds.length < 2} onSelect={() => setNews(`All but ${id}`)}>
                  Close others
                </DropdownMenuItem>
                <DropdownMenuSeparator />
                <DropdownMenuItem onSelect={() => setNews(`Path of ${id}`)}>Copy path</DropdownMenuItem>
              </>
            )
          }
        />
      </div>
      <p className="text-meta text-muted-foreground">
        <output>{news}</output>
      </p>
    </div>
  )
}

/**
 * Ids run from “tab 1” to “tab 50”. The button in ManyTabs names “tab 30” literally, so the two
 * spellings must match.
 */
const manyTabs = Array.from({ length: 50 }, (_, index) => ({ id: `tab ${index + 1}`, label: `Session ${index + 1}`, icon: icon('chat-1') }))

function ManyTabs() {
  const tabs = useTabs(manyTabs)
  // The button goes through the same onSelect as a click on a tab, so the strip learns of the
  // change only by its new activeId, and the tab may be out of view at that time.
  return (
    <>
      <div className="border-b">
        <SortableTabsStrip {...tabs} className="h-9" />
      </div>
      <Button variant="outline" size="sm" className="self-start" onClick={() => tabs.onSelect('tab 30')}>
        Go to session 30
      </Button>
    </>
  )
}

const views: SortableTabItem[] = [
  { id: 'general', label: 'General' },
  { id: 'actions', label: 'Actions' },
  { id: 'worktrees', label: 'Worktrees and branches' },
]

/**
 * Holds only the active id. The remaining props are spread last, so a caller can replace anything
 * set here: the last strip in Pills turns “fit” into “scrollable” this way. The items are taken
 * out first because the initial id must come from the same list that is shown.
 */
function Switch({ items = views, ...props }: Partial<SortableTabsStripProps>) {
  const [activeId, setActiveId] = useState(items[0]?.id)
  return <SortableTabsStrip layoutMode="fit" items={items} activeId={activeId} onSelect={setActiveId} {...props} />
}

function Views() {
  return (
    <div className="max-w-md border-b">
      <Switch className="h-9" />
    </div>
  )
}

function Pills() {
  return (
    <div className="flex max-w-md flex-col gap-3">
      <Switch variant="active-pill" pillSize="form" />
      <Switch variant="active-pill" />
      <Switch variant="animated" />
      <Switch variant="active-pill" layoutMode="scrollable" intrinsicWidth />
    </div>
  )
}

/**
 * Some ids also occur in the documents list. That does no harm, as each strip looks only at its
 * own items.
 */
const surfaces: SortableTabItem[] = [
  { id: 'changes', label: 'Changes', icon: icon('git-commit') },
  { id: 'files', label: 'Files', icon: icon('folder') },
  { id: 'terminal', label: 'Terminal', icon: icon('terminal-box') },
  { id: 'notes', label: 'Notes', icon: icon('sticky-note') },
]

function IconPills() {
  // Both strips get the same list but keep separate selections. The first asks for icons alone on
  // inactive tabs, the second on all of them, so the labels are still needed in the data.
  return (
    <div className="flex max-w-sm flex-col gap-3">
      <Switch items={surfaces} variant="active-pill" pillSize="form" inactiveTabsIconOnly nonCompositedIndicator />
      <Switch items={surfaces} variant="active-pill" iconOnly />
    </div>
  )
}
