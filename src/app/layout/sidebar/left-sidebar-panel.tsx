/*
 * Draws the sidebar as an outer frame with a panel inside it, and nothing on a phone. The width
 * comes from the UI store, is brought into its limits by effectiveSidebarWidth, and reaches the
 * styles as one CSS variable on the frame and on the document root. Dragging the edge writes to
 * the frame alone; the end of the drag stores the number. While closed, the panel stays mounted
 * but inert and transparent, so that a peek can show it again.
 */
import { useInsertionEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { ErrorBoundary } from '../../../ui/error-boundary'
import { ResizeHandle } from '../../../ui/resize-handle'
import { ScrollableOverlay } from '../../../ui/scrolling/scroll-area'
import { useIsAway, useLayoutMotion } from '../layout-motion'
import '../layout.css'
import { effectiveSidebarWidth, sidebarWidths } from './sidebar-width'
import type { SidebarPeek } from './use-sidebar-peek'

type LeftSidebarPanelProps = {
  isOpen: boolean
  isMobile: boolean
  /** Stays above what scrolls. */
  topBar?: ReactNode
  /** Shows the closed sidebar over the page. */
  peek?: SidebarPeek
  className?: string
  children: ReactNode
}

const widthVariable = '--mv-left-sidebar-width'

/** The frame of the sidebar: its width, and how it comes and goes. Phones have none. */
export function LeftSidebarPanel(props: LeftSidebarPanelProps) {
  // The choice is made out here so that the frame's hooks and effects run only where there is a
  // frame.
  return props.isMobile ? null : <SidebarFrame {...props} />
}

function SidebarFrame({ isOpen, topBar, peek, className, children }: LeftSidebarPanelProps) {
  const { t, direction } = useI18n()
  // Selects the finished number, not the stored one: 0 gives 272, and 500 and 600 both give 480,
  // so a change between those two causes no new render.
  const width = useUIStore((state) => effectiveSidebarWidth(state.sidebarWidth))
  const setSidebarWidth = useUIStore((state) => state.setSidebarWidth)
  const duration = useLayoutMotion()
  const isAway = useIsAway(isOpen, duration)
  const frameRef = useRef<HTMLElement>(null)
  // False while the sidebar is open, whatever the peek says. When closed, 'out' still counts as
  // shown below, so the panel stays visible until its slide has ended.
  const peekState = !isOpen && (peek?.state ?? false)
  const isShown = isOpen || peekState !== false

  // Runs on each move of the handle without a render. A render in the middle of a drag leaves the
  // dragged value alone, because React sees the same width in the style as before.
  const showWidth = (pixels: number) => frameRef.current?.style.setProperty(widthVariable, `${pixels}px`)
  // For whoever else must know how wide the open sidebar is. Not while its edge moves: a change up there makes the browser
  // look at every element of the page.
  useInsertionEffect(() => {
    // Insertion effects run before layout effects, so those that measure the page find the new
    // width.
    document.documentElement.style.setProperty(widthVariable, `${width}px`)
  }, [width])

  return (
    <aside
      ref={frameRef}
      aria-label={t('header.actions.openSessionsAria')}
      data-left-sidebar
      className={mergeClassNames('mv-sidebar-frame', className)}
      data-open={isOpen || undefined}
      data-peeking={peekState !== false || undefined}
      style={{ [widthVariable]: `${width}px`, transitionDuration: `${duration}ms` } as CSSProperties}
    >
      <div
        ref={peek?.overlayRef}
        inert={!isShown}
        data-sidebar-peek={peekState || undefined}
        className={mergeClassNames('mv-sidebar flex flex-col border-e bg-sidebar transition-opacity', !isShown && 'opacity-0')}
        style={
          {
            '--mv-peek-offset': direction === 'rtl' ? '100%' : '-100%',
            animationDuration: `${peek?.animationMs ?? 0}ms`,
            contentVisibility: isAway && !isShown ? 'hidden' : undefined,
          } as CSSProperties
        }
        {...(peekState && peek?.overlayHandlers)}
      >
        {topBar}
        <ScrollableOverlay outerClassName="min-h-0 grow" disableHorizontal>
          <ErrorBoundary>{children}</ErrorBoundary>
        </ScrollableOverlay>
      </div>
      {isOpen && (
        <ResizeHandle
          label={t('sidebar.resize.leftPanelAria')}
          edge="end"
          size={width}
          least={sidebarWidths.least}
          most={() => sidebarWidths.most}
          onMove={showWidth}
          onEnd={setSidebarWidth}
          onReset={() => setSidebarWidth(0)}
        />
      )}
    </aside>
  )
}
