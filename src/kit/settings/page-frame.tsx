import { createContext, type FocusEventHandler, type ReactNode, useContext } from 'react'
import { keepForeignOrder } from '../../i18n/translate-now'
import { mergeClassNames } from '../../ui/class-names'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { SettingsSaveStatus } from './save-status'

/** By how much a page's scrollbar begins lower, where a button of the screen lies over the corner. */
export const PageScrollTrackStart = createContext(0)

type SettingsPageFrameProps = {
  children: ReactNode
  title?: ReactNode
  titleLeading?: ReactNode
  titleAccessory?: ReactNode
  description?: ReactNode
  headerEnd?: ReactNode
  showSaveStatus?: boolean
  /** For pages that save when a field is left. */
  onBlurCapture?: FocusEventHandler<HTMLDivElement>
}

/** What every settings page has: its scroll area, its heading, and whether its changes could be saved. */
export function SettingsPageFrame(props: SettingsPageFrameProps) {
  const { children, title, description, headerEnd, showSaveStatus = false, onBlurCapture } = props
  const trackStart = useContext(PageScrollTrackStart)
  const hasHeader = Boolean(title || description || headerEnd || showSaveStatus)
  return (
    <ScrollableOverlay
      outerClassName="h-full"
      // What gets the focus, and the line that is written in, stay clear of a bar that lies over the end of the page.
      className="[scrollbar-gutter:stable] has-data-save-bar:scroll-pb-28"
      verticalTrackStart={trackStart}
    >
      <div className="@container">
        <div
          // Wider pages have a margin for the button that closes the settings.
          className={`mx-auto w-full max-w-[840px] px-4 pt-6 pb-12 @3xl:px-10 @3xl:pt-10 ${trackStart > 0 ? '@max-3xl:pe-7' : ''}`}
          onBlurCapture={onBlurCapture}
        >
          {hasHeader && (
            <header
              className={mergeClassNames(
                'relative mb-6 flex flex-wrap items-center justify-between gap-x-6 gap-y-2',
                trackStart > 0 && '@max-3xl:pe-5 pointer-coarse:@max-4xl:pe-12',
              )}
            >
              {/* It comes and goes with a switch that is pressed: in the margin it moves none of those below. */}
              {showSaveStatus && (
                <div className="absolute start-0 bottom-full">
                  <SettingsSaveStatus />
                </div>
              )}
              <div className="flex min-w-0 flex-[1_1_16rem] flex-col gap-1">
                <PageTitle {...props} />
                {isPlain(description) ? <p className="text-ui text-muted-foreground">{keepForeignOrder(description)}</p> : description}
              </div>
              {headerEnd && <div className="flex items-center gap-3">{headerEnd}</div>}
            </header>
          )}
          <div>{children}</div>
        </div>
      </div>
    </ScrollableOverlay>
  )
}

const isPlain = (node: ReactNode): node is string => typeof node === 'string' && node !== ''

function PageTitle({ title, titleLeading, titleAccessory }: SettingsPageFrameProps) {
  if (!isPlain(title)) return title
  const heading = (
    <h1 data-settings-page-heading="" tabIndex={-1} className="truncate text-[1.25rem] leading-7 font-semibold outline-none">
      {keepForeignOrder(title)}
    </h1>
  )
  if (!titleLeading && !titleAccessory) return heading
  return (
    <div className="flex min-w-0 items-center gap-2">
      {titleLeading}
      {heading}
      {titleAccessory}
    </div>
  )
}
