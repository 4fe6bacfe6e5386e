import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { handleListNavigationKeys, isPlainEscape } from '../../ui/list-keys'
import { ResizeHandle } from '../../ui/resize-handle'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { ItemList, type ItemListProps } from '../browser/item-list'
import { useBoardStore, usualListWidth } from './board-store'

const leastWidth = 260

type ListAndItemProps<Item extends object> = Pick<ItemListProps<Item>, 'browser' | 'describe' | 'emptyText'> & {
  /** Above the list. The keys go from its search field to the list. */
  head: ReactNode
  /** What the way back to the list is called, where there is room for one of both. */
  backLabel: string
  /** The highlighted item. */
  children: ReactNode
}

/** A list with one of its items beside it. */
export function ListAndItem<Item extends object>({ browser, describe, emptyText, head, backLabel, children }: ListAndItemProps<Item>) {
  const { t } = useI18n()
  const listWidth = useBoardStore((state) => state.listWidth)
  const headRef = useRef<HTMLDivElement>(null)
  const listRef = useRef<HTMLDivElement>(null)
  /** Where there is room for one of both. */
  const [isItemOpen, setItemOpen] = useState(false)
  const wayBack = useRef<HTMLDivElement>(null)
  // A phone's way back leads to the list as well, and so does Escape.
  useEffect(
    () => (isItemOpen && wayBack.current?.checkVisibility() ? enterOverlayStack(() => setItemOpen(false)) : undefined),
    [isItemOpen],
  )
  // What the focus was on is hidden then.
  const showItem = () => {
    setItemOpen(true)
    requestAnimationFrame(() => wayBack.current?.checkVisibility() && wayBack.current.querySelector('button')?.focus())
  }
  const showList = () => {
    setItemOpen(false)
    requestAnimationFrame(() => listRef.current?.querySelector<HTMLElement>('[role="listbox"]')?.focus())
  }
  const leaveItem = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !isPlainEscape(event) || !wayBack.current?.checkVisibility()) return
    event.preventDefault()
    showList()
  }

  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposing(event) || !(event.target instanceof HTMLInputElement)) return
    const step = (key: string) => browser.step(key === 'ArrowDown' ? 1 : -1)
    if (handleListNavigationKeys(event, step)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') step(event.key)
    else if (event.key === 'Enter' && browser.highlighted) showItem()
    else return
    event.preventDefault()
  }
  return (
    <>
      <div ref={headRef} className={`border-b px-4 pb-3 ${isItemOpen ? '@max-3xl:hidden' : ''}`} onKeyDown={onKeyDown}>
        {head}
      </div>
      <div className="flex min-h-0 flex-1">
        <div
          ref={listRef}
          style={{ width: listWidth }}
          className={`relative max-w-[60%] shrink-0 border-e @max-3xl:w-full! @max-3xl:max-w-none @max-3xl:border-e-0 ${isItemOpen ? '@max-3xl:hidden' : ''}`}
        >
          <ItemList {...{ browser, describe, emptyText }} label={t('sourceBoard.title')} onShow={showItem} head={headRef} />
          <ResizeHandle
            label={t('sourceBoard.listWidth')}
            edge="end"
            size={listWidth}
            least={leastWidth}
            most={() => Math.min(960, innerWidth * 0.6)}
            onMove={(width) => listRef.current?.style.setProperty('width', `${width}px`)}
            onEnd={(width) => useBoardStore.setState({ listWidth: width })}
            onReset={() => useBoardStore.setState({ listWidth: usualListWidth })}
            className="@max-3xl:hidden"
          />
        </div>
        <div
          className={`flex min-w-0 flex-1 flex-col ${isItemOpen ? '' : '@max-3xl:hidden'}`}
          // It stays in sight when a panel that opens leaves room for one of both.
          onFocus={() => setItemOpen(true)}
          onKeyDown={leaveItem}
        >
          <div ref={wayBack} className="px-2 py-1 @3xl:hidden">
            <Button variant="ghost" size="sm" className="px-2" onClick={showList}>
              <Icon name="arrow-left-s" />
              {backLabel}
            </Button>
          </div>
          {browser.highlighted && (
            <ScrollableOverlay outerClassName="min-h-0 flex-1" disableHorizontal preventOverscroll>
              <div className="max-w-3xl">{children}</div>
            </ScrollableOverlay>
          )}
        </div>
      </div>
    </>
  )
}
