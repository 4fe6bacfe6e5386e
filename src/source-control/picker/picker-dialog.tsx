import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { RepositoryReference } from '../../contract/trackers'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { findChatInput } from '../../sessions/chat-scope'
import type { AttachTarget } from '../../shell/chat/attachables'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { handleListNavigationKeys } from '../../ui/list-keys'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { linkItems } from '../attaching/link-items'
import { BrowserHead } from '../browser/browser-head'
import { ItemList } from '../browser/item-list'
import { useBrowser } from '../browser/use-browser'
import { HostObstacle } from '../data/host-obstacle'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { referenceKey } from '../data/references'
import { ItemView } from '../items/item-view'
import { closePicker } from './open-picker'

type Picked = ReadonlyMap<string, RepositoryReference>

/** Issues and pull requests for the next message. What is picked goes along at once; its text is read when the message goes out. */
export function PickerDialog({ target }: { target: AttachTarget }) {
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const { repository: directory } = useProjectRepository(target.directory, true)
  const place = useHostPlace(directory)
  const context = place.state === 'ready' ? place.context : null
  const browser = useBrowser(context)
  const { highlighted, isSettled, items } = browser
  const [picked, setPicked] = useState<Picked>(new Map())
  const [withDiff, setWithDiff] = useState<ReadonlySet<string>>(new Set())
  const [isPreviewOpen, setPreviewOpen] = useState(false)
  const title = t('references.picker.title')

  const toggle = (item: RepositoryReference) => setPicked((held) => {
    const next = new Map(held)
    if (!next.delete(referenceKey(item))) next.set(referenceKey(item), item)
    return next
  })
  const attach = (extra?: RepositoryReference | null) => {
    const all = new Map(picked)
    if (extra) all.set(referenceKey(extra), extra)
    if (!context || all.size === 0) return
    linkItems(target, context, [...all].map(([key, item]) => ({ item, withDiff: withDiff.has(key) })))
    closePicker()
  }
  const attachHighlighted = () => attach(picked.size > 0 ? null : highlighted)

  // Whoever types a search and presses Enter means what that finds, not what the list showed before.
  const isEnterHeld = useRef(false)
  const actOnEnter = useEffectEvent(attachHighlighted)
  const hasItems = items.length > 0
  useEffect(() => {
    if (isSettled && isEnterHeld.current && hasItems) actOnEnter()
    if (isSettled) isEnterHeld.current = false
  }, [isSettled, hasItems])

  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposing(event)) return
    const step = (key: string) => browser.step(key === 'ArrowDown' ? 1 : -1)
    if (handleListNavigationKeys(event, step)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') step(event.key)
    else if (event.key === 'Enter' && event.shiftKey && highlighted && isSettled) toggle(highlighted)
    else if (event.key === 'Enter' && isSettled) attachHighlighted()
    else {
      isEnterHeld.current = event.key === 'Enter'
      return
    }
    event.preventDefault()
  }

  const key = highlighted && referenceKey(highlighted)
  const preview = highlighted && context && (
    <ScrollableOverlay outerClassName="h-full min-h-0" disableHorizontal preventOverscroll>
      <ItemView key={key} item={highlighted} context={placeOfItem(context, highlighted.sourceRepo)} directory={directory} isReadOnly />
    </ScrollableOverlay>
  )
  const diffOption = key && highlighted.kind === 'pull' && (
    <label className="flex items-center gap-2">
      <Checkbox
        checked={withDiff.has(key)}
        onChange={(isOn) => setWithDiff((held) => new Set(isOn ? [...held, key] : [...held].filter((other) => other !== key)))}
      />
      {t('references.picker.preview.includeDiff')}
    </label>
  )
  const list = (
    <ItemList
      browser={browser}
      label={title}
      ticked={new Set(picked.keys())}
      onToggle={toggle}
      onActivate={attach}
      onShow={() => setPreviewOpen(true)}
    />
  )
  const confirm = (
    <Button disabled={picked.size === 0 && !highlighted} size={isMobile ? 'touch' : undefined} onClick={() => attach(isPreviewOpen || picked.size === 0 ? highlighted : null)}>
      {picked.size > 1 ? t('references.picker.actions.attachCount', { count: picked.size }) : t('references.picker.actions.attach')}
    </Button>
  )
  const obstacle = context ? null : <HostObstacle place={place} onLeave={closePicker} />

  if (isMobile) {
    return (
      <MobileOverlay open title={title} onClose={closePicker}>
        <div className="flex h-[70dvh] flex-col gap-2">
          {obstacle ?? (isPreviewOpen ? (
            <>
              <div><IconButton icon="arrow-left-s" label={t('references.picker.actions.back')} onClick={() => setPreviewOpen(false)} /></div>
              <div className="min-h-0 flex-1">{preview}</div>
              {diffOption}
            </>
          ) : (
            <>
              <BrowserHead browser={browser} isGitLab={context?.provider === 'gitlab'} onKeyDown={onKeyDown} />
              <div className="min-h-0 flex-1">{list}</div>
            </>
          ))}
          {!obstacle && <div className="flex justify-end">{(isPreviewOpen || picked.size > 0) && confirm}</div>}
        </div>
      </MobileOverlay>
    )
  }
  return (
    <Dialog open onOpenChange={(open) => !open && closePicker()}>
      <DialogContent finalFocus={() => findChatInput() ?? true} className="h-[min(90dvh,52rem)] w-[min(72rem,calc(100vw-1.5rem))] max-w-none gap-0 overflow-hidden p-0">
        <header className="flex flex-col gap-3 border-b p-4">
          <DialogTitle>{title}</DialogTitle>
          {!obstacle && <BrowserHead browser={browser} isGitLab={context?.provider === 'gitlab'} onKeyDown={onKeyDown} />}
        </header>
        {obstacle ?? (
          <>
            <div className="grid min-h-0 flex-1 divide-x sm:grid-cols-[5fr_7fr]">
              <div className="min-h-0 min-w-0">{list}</div>
              <div className="min-h-0 min-w-0 max-sm:hidden">{preview}</div>
            </div>
            <footer className="flex items-center gap-4 border-t px-4 py-3">
              <span className="text-meta text-muted-foreground max-sm:hidden">
                {picked.size > 0 ? t('references.picker.footer.selected', { count: picked.size }) : t('references.picker.footer.hint')}
              </span>
              <span className="ms-auto">{diffOption}</span>
              <Button variant="ghost" onClick={closePicker}>{t('references.picker.actions.cancel')}</Button>
              {confirm}
            </footer>
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}
