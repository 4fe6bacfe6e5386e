/*
 * Draws one button of the rail with its icon, corner mark, name, tooltip and a context menu for
 * moving its panel to another zone. It holds no state of its own: the parent decides what is
 * active, counted or hinted, and gets the surface back on a click. Only the phone flag and the
 * context usage come from stores. The look of the button is exported so that other buttons in the
 * rail can match it.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { askForFocusAfterPress } from '../../../shell/awaited-focus'
import type { ContextRailSurface } from '../../../shell/context-panel/context-rail'
import { SurfaceZoneMenuItems } from '../../../shell/context-panel/surface-zone-menu-items'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { PictureIcon } from '../../../ui/icons/picture-icon'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../ui/popups/context-menu'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import { DiffIcon } from '../zones/context-tab-icon'
import { ContextUsageRing, ContextUsageTooltipLines } from './context-usage'

export type RailBadge = {
  /**
   * Counts above 99 are drawn as 99+, so 100 and 5000 look the same; the exact number has to be in
   * the texts below.
   */
  count: number
  /** Takes the place of the button's name. */
  name: string
  /** A line of the tooltip. */
  description: string
}

type ContextRailButtonProps = {
  surface: ContextRailSurface
  label: string
  description?: string
  /**
   * Sets aria-pressed, which also colours the button, and decides whether focus follows the panel
   * when the menu moves it.
   */
  isActive: boolean
  badge: RailBadge | null
  /** Shown in the badge's place: the digit that opens the panel. */
  digit: string | null
  onSelect: (surface: ContextRailSurface) => void
}

/**
 * The pressed look hangs on aria-pressed, so a button using these classes must set that attribute
 * to be highlighted.
 */
export const railButtonLook = mergeClassNames(
  'mv-rail-button rounded-md text-muted-foreground',
  'hover:bg-hover hover:text-foreground active:bg-active aria-pressed:bg-selection aria-pressed:text-primary',
)

/** On phones, where few letters fit below a button. */
const shortNames: Record<string, TranslationKey> = {
  context: 'contextRail.context',
  pr: 'contextRail.pulls',
  diff: 'contextRail.diff',
  editor: 'contextRail.files',
  terminal: 'contextRail.terminal',
  browser: 'contextRail.browser',
}

export function ContextRailButton({ surface, label, description, isActive, badge, digit, onSelect }: ContextRailButtonProps) {
  const { t, direction } = useI18n()
  // On a phone a panel has the whole width, wherever it is docked.
  const isPhone = useUIStore((state) => state.isMobile)
  // A digit hides the badge for as long as it is shown, but the spoken name still comes from the
  // badge. Short names are looked up with hasOwn, so an id that is not listed, or one that matches
  // an inherited property, falls back to the full label. After a move by the menu, focus is asked
  // for one frame later, and only if this panel was active.
  return (
    <ContextMenu disabled={isPhone}>
      <Tooltip>
        <ContextMenuTrigger className="flex" data-sortable={surface.id}>
          <TooltipTrigger asChild>
            <button
              type="button"
              aria-label={badge?.name ?? label}
              aria-pressed={isActive}
              data-context-surface={surface.id}
              data-context-mode={surface.mode}
              className={railButtonLook}
              onClick={() => onSelect(surface)}
            >
              <span className="relative grid">
                <SurfaceIcon surface={surface} />
                {digit !== null ? (
                  <Mark className="bg-elevated text-foreground ring-1 ring-border">{digit}</Mark>
                ) : (
                  badge && <Mark className="bg-info text-info-foreground">{badge.count > 99 ? '99+' : badge.count}</Mark>
                )}
              </span>
              <span className="mv-rail-name">{Object.hasOwn(shortNames, surface.id) ? t(shortNames[surface.id]!) : label}</span>
            </button>
          </TooltipTrigger>
        </ContextMenuTrigger>
        <TooltipContent side={isPhone ? 'top' : direction === 'rtl' ? 'right' : 'left'} sideOffset={4}>
          <p className="font-medium">{label}</p>
          {description && <p className="text-muted-foreground">{description}</p>}
          {badge && <p className="tabular-nums">{badge.description}</p>}
          {surface.mode === 'context' && <ContextUsageTooltipLines />}
        </TooltipContent>
      </Tooltip>
      <ContextMenuContent>
        <SurfaceZoneMenuItems
          mode={surface.mode}
          onMoved={() => isActive && requestAnimationFrame(() => askForFocusAfterPress(surface.mode, true))}
        />
      </ContextMenuContent>
    </ContextMenu>
  )
}

/**
 * The mode goes first: diff and context draw their own icons even if the surface brings a picture.
 * Otherwise a picture wins over the named icon.
 */
function SurfaceIcon({ surface }: { surface: ContextRailSurface }) {
  if (surface.mode === 'diff') return <DiffIcon className="size-4.5" />
  if (surface.mode === 'context') return <ContextUsageRing className="size-4.5" />
  if (surface.iconSrc) return <PictureIcon src={surface.iconSrc} className="size-4.5" />
  return <Icon name={surface.icon} className="size-4.5" />
}

/**
 * Sits on the corner of the icon, whose wrapper is the positioned parent. The minimum width equals
 * the height, so one digit gives a circle and 99+ a wider pill. Hidden from screen readers, as the
 * button's label speaks for it.
 */
function Mark({ className, children }: { className: string; children: ReactNode }) {
  return (
    <span
      aria-hidden="true"
      className={mergeClassNames(
        'absolute -end-2.25 -top-2.25 grid h-3.5 min-w-3.5 place-items-center rounded-full px-0.75',
        'text-[0.5625rem] leading-none font-semibold tabular-nums',
        className,
      )}
    >
      {children}
    </span>
  )
}
