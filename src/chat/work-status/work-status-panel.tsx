/*
 * Shows the work status of the chat's session, or of a draft's folder while there is no session,
 * either docked beside the chat or as a floating card. The panel picks the folder and remembers
 * whether the chooser of sections is open; the inner list draws the visible sections and asks for
 * the chooser through a callback. While the card floats and the chooser is closed, a hook enters
 * the overlay stack and watches for presses elsewhere, both of which hide the card through the
 * shared view store.
 */
import { useEffect, useRef, useState, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useChatScope } from '../../sessions/chat-scope'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { hideFloatingWorkStatus, useWorkStatusView } from '../../shell/work-status-view'
import { useFolder } from '../../sync/store-slice'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'
import { IconButton } from '../../ui/icon-button'
import { LateDialog } from '../../ui/late-view'
import { LinkButton } from '../../ui/link-button'
import { useWorkStatusSections } from './sections'

const loadDialog = () => import('./sections-dialog').then((module) => module.WorkStatusSectionsDialog)

const floatingClasses =
  'absolute end-2 top-2 z-20 max-h-[calc(100%-1rem)] w-72 max-w-[calc(100%-1rem)] rounded-xl bg-popover shadow-popup ' +
  'transition-[opacity,translate] duration-150 starting:-translate-y-1.5 starting:opacity-0 motion-reduce:transition-none'

/** What the session on screen and its project are doing, at a glance. For a draft there is only the project. */
export function WorkStatusPanel() {
  const { t } = useI18n()
  const { sessionId, directory: sessionDirectory } = useChatScope()
  const draftDirectory = useChatDirectory() ?? null
  // A session whose folder is null stays without one; the draft's folder is no fallback, as it may
  // belong to another project.
  const directory = sessionId ? sessionDirectory : draftDirectory
  const isFloating = useWorkStatusView((state) => state.isFloating)
  const ref = useRef<HTMLElement>(null)
  const [isChoosing, setChoosing] = useState(false)
  // Paused while the chooser is open: a press in a dialog mounted outside the aside would count as
  // a press beside the card.
  useClosing(ref, isFloating && !isChoosing)
  return (
    <aside
      ref={ref}
      aria-label={t('chat.workStatus.ariaLabel')}
      className={`flex flex-col overflow-hidden ${isFloating ? floatingClasses : 'relative h-full border-s'}`}
    >
      <h2 className="sr-only">{t('chat.workStatus.ariaLabel')}</h2>
      <Sections key={sessionId ?? 'draft'} sessionId={sessionId} directory={directory} onChoose={() => setChoosing(true)} />
      {isChoosing && (
        <LateDialog load={loadDialog} props={{ open: true, onOpenChange: setChoosing }} onFailure={() => setChoosing(false)} />
      )}
    </aside>
  )
}

type SectionsProps = { sessionId: string | null; directory: string | null; onChoose: () => void }

/**
 * The hint below the list is shown by CSS once the list has no child: either no section is
 * visible, or each visible one rendered nothing. A section with nothing to tell must therefore
 * return null, since an empty wrapper would keep the hint hidden. The count of visible sections
 * then picks between the two texts.
 */
function Sections({ sessionId, directory, onChoose }: SectionsProps) {
  const { t } = useI18n()
  const folder = useFolder(directory)
  const visible = useWorkStatusSections().filter(({ isVisible }) => isVisible)
  return (
    <div className="relative min-h-0 overflow-y-auto overscroll-contain p-2">
      {/* The button in the corner lies over the first heading. */}
      <div className="peer flex flex-col gap-2.5 [&>section:first-child>[data-work-status-heading]]:pe-8">
        {visible.map(({ id, View }) => (
          <View key={id} sessionId={sessionId} directory={folder} />
        ))}
      </div>
      <p className="hidden px-2 py-1 pe-8 text-muted-foreground peer-empty:block">
        {t(visible.length > 0 ? 'chat.workStatus.sections.nothingNow' : 'chat.workStatus.sections.allHidden')}{' '}
        <LinkButton onClick={onChoose}>{t('chat.workStatus.sections.open')}</LinkButton>
      </p>
      <IconButton
        icon="checkbox-multiple"
        label={t('chat.workStatus.sections.open')}
        tooltipSide="left"
        className="absolute end-2 top-2 size-6 pointer-coarse:size-touch"
        iconClassName="size-3.5"
        onClick={onChoose}
      />
    </div>
  )
}

/** A press there is not meant for the chat. */
const ownPlaces = '[data-work-status-toggle], [data-work-status-popup], [data-sonner-toaster]'

/** A press beside the panel hides it, and so does a phone's way back. Escape is the window's: see window-keys.ts. */
function useClosing(ref: RefObject<HTMLElement | null>, isActive: boolean): void {
  useEffect(() => {
    if (!isActive) return undefined
    const leave = enterOverlayStack(hideFloatingWorkStatus)
    const closeFromOutside = ({ target }: PointerEvent) => {
      // The toggle has to be among the excepted places: hiding on its pointerdown could let the
      // click that follows open the card again.
      const isOutside = target instanceof Element && !ref.current?.contains(target) && !target.closest(ownPlaces)
      if (isOutside) hideFloatingWorkStatus()
    }
    // Capturing, so that a handler in the page that stops the event can't keep the card open. The
    // removal needs the same flag, or the listener would stay.
    document.addEventListener('pointerdown', closeFromOutside, true)
    // Runs on unmounting and also when the card is docked or the chooser opens, so no entry is
    // left in the overlay stack.
    return () => {
      leave()
      document.removeEventListener('pointerdown', closeFromOutside, true)
    }
  }, [ref, isActive])
}
