/*
 * Draws the row at the foot of the sidebar from a table of buttons, each of which decides whether
 * it is offered, whether it looks pressed and what a press does to the UI store. The footer
 * gathers the views and device facts that the table asks about, and one shared icon component
 * renders the entries and runs their presses. At the far end stands either the update button or
 * the about button, followed by the services menu where there is one.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { useDeviceInfo } from '../../runtime/platform'
import { type RailFacts, useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { hasLayoutDialog, useLayoutViews, type LayoutViews } from '../../shell/layout-views'
import { useServicesMenu } from '../../shell/services-menu'
import { useUIStore, type UIState } from '../../shell/ui-store'
import { useUpdateStore } from '../../shell/updates/update-store'
import type { IconName } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { lateModule } from '../../ui/late-module'
import { LateView, leaveOut } from '../../ui/late-view'

/**
 * The update actions are imported on demand. The click waits for them and does nothing if the load
 * yields no module.
 */
const lateUpdates = lateModule(() => import('../../shell/updates/update-actions'))

/**
 * The state is passed in rather than read, so that the same entry serves a subscription in
 * isPressed and a single click in press. Leave isPressed out for whatever is not a toggle. The
 * label key is also the React key in the row, so no two entries may share one.
 */
type FooterButton = {
  icon: IconName
  labelKey: TranslationKey
  /** Whether what it opens is there. */
  isOffered(views: LayoutViews, isPhone: boolean, isTouch: boolean): boolean
  /** For pages, which a second press closes. */
  isPressed?(state: UIState): boolean
  press(state: UIState): void
}

/** Features that have a page or dialog of their own add their line here. */
const buttons: readonly FooterButton[] = [
  {
    icon: 'settings-3',
    labelKey: 'sessions.sidebar.footer.actions.settings',
    isOffered: ({ settings }) => settings !== null,
    press: (state) => state.setSettingsDialogOpen(true),
  },
  {
    icon: 'archive',
    labelKey: 'sessions.sidebar.footer.actions.archive',
    // Undefined means that this layout has no such page. False means that the page exists but is
    // closed, and the button must still show then, hence no check for truthiness.
    isOffered: ({ pages }) => pages.isArchivePageOpen !== undefined,
    isPressed: (state) => state.isArchivePageOpen,
    press: (state) => state.setArchivePageOpen(!state.isArchivePageOpen),
  },
  {
    icon: 'calendar-schedule',
    labelKey: 'sessions.scheduledTasks.dialog.title',
    isOffered: ({ pages }) => pages.isScheduledTasksDialogOpen !== undefined,
    isPressed: (state) => state.isScheduledTasksDialogOpen,
    press: (state) => state.setScheduledTasksDialogOpen(!state.isScheduledTasksDialogOpen),
  },
  {
    icon: 'bar-chart-2',
    labelKey: 'usageStats.openAction',
    isOffered: ({ pages }) => pages.isUsageStatsPageOpen !== undefined,
    isPressed: (state) => state.isUsageStatsPageOpen,
    press: (state) => state.setUsageStatsPageOpen(!state.isUsageStatsPageOpen),
  },
  {
    icon: 'command',
    labelKey: 'sessions.sidebar.footer.actions.shortcuts',
    // The exact opposite of the command palette's condition below, so one of the two is offered
    // and never both: a desktop with a mouse gets the shortcuts, while a phone or a touch-only
    // device gets the palette.
    isOffered: (_, isPhone, isTouch) => !isPhone && !isTouch,
    press: (state) => state.toggleHelpDialog(),
  },
  {
    // Where there are no keys, nothing else opens it.
    icon: 'slash-commands-2',
    labelKey: 'commandPalette.title',
    isOffered: (_, isPhone, isTouch) => isPhone || isTouch,
    press: (state) => state.setCommandPaletteOpen(true),
  },
  {
    // This button comes late, once the accounts are known, and must not push the others aside.
    icon: 'git-pull-request',
    labelKey: 'sourceBoard.title',
    // This reads the rail facts without subscribing. The footer's own useRailFacts call makes the
    // row render again once they change, and without it the button would not appear when the
    // accounts become known.
    isOffered: ({ pages }) => pages.isSourceBoardOpen !== undefined && hasIssues(useRailFacts.getState()),
    isPressed: (state) => state.isSourceBoardOpen,
    press: (state) => state.setSourceBoardOpen(!state.isSourceBoardOpen),
  },
]

/**
 * Any value of hasSourceControl other than true counts as no. Declared after the table, which
 * works because the table's functions first run while rendering.
 */
const hasIssues = ({ hasSourceControl, hasLinear }: RailFacts) => hasSourceControl === true || hasLinear

export function SidebarFooter() {
  const views = useLayoutViews()
  const isPhone = useUIStore((state) => state.isMobile)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  // One of the buttons asks for it.
  useRailFacts(hasIssues)
  // The loader comes from a store and may be missing. The menu is drawn only if there is one and a
  // host keeper exists as well.
  const loadServices = useServicesMenu((state) => state.load)
  return (
    <div className="flex h-11 shrink-0 items-center gap-0.5 border-t px-2 pointer-coarse:gap-0 pointer-coarse:ps-0.5">
      {buttons.map((button) => button.isOffered(views, isPhone, hasTouchOnlyPointer) && <FooterIcon key={button.labelKey} {...button} />)}
      <div className="ms-auto flex min-w-0 items-center gap-0.5">
        <UpdateButton />
        {loadServices && hasHostKeeper() && <LateView load={loadServices} props={{}} onFailure={leaveOut} />}
      </div>
    </div>
  )
}

const aboutButton: FooterButton = {
  icon: 'information',
  labelKey: 'sessions.sidebar.footer.actions.aboutMorvalen',
  // Looks at the views alone, which is why UpdateButton can pass false for both device flags.
  isOffered: (views) => hasLayoutDialog('isAboutDialogOpen', views),
  press: (state) => state.setAboutDialogOpen(true),
}

/** While there is no update it tells what runs here. */
function UpdateButton() {
  const { t } = useI18n()
  const views = useLayoutViews()
  // Null while no update is available, so one value carries both whether there is an update and
  // which runtime it is for.
  const kind = useUpdateStore((state) => (state.available ? state.runtimeType : null))
  // An available update for a runtime other than desktop or web also ends up here, with the about
  // button in place of the download.
  if (kind !== 'desktop' && kind !== 'web') return aboutButton.isOffered(views, false, false) && <FooterIcon {...aboutButton} />
  const label = t(kind === 'desktop' ? 'sessions.sidebar.footer.actions.updateApp' : 'sessions.sidebar.footer.actions.update')
  const className = 'text-info pointer-coarse:size-touch'
  return (
    <IconButton
      icon="download"
      {...{ label, className }}
      tooltipSide="top"
      onClick={() => void lateUpdates.load().then((updates) => updates?.showUpdate())}
    />
  )
}

function FooterIcon({ icon, labelKey, isPressed, press }: FooterButton) {
  const { t } = useI18n()
  // Without isPressed this is undefined, and React then omits aria-pressed, so plain buttons are
  // not announced as toggles.
  const pressed = useUIStore((state) => isPressed?.(state))
  const onClick = () => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    // The state is fetched anew after the switcher has closed. A toggle such as the archive's
    // negates the value it is handed, so it must see the one at the moment of the click, not that
    // of the last render.
    press(useUIStore.getState())
  }
  return (
    <IconButton
      {...{ icon, onClick }}
      label={t(labelKey)}
      tooltipSide="top"
      aria-pressed={pressed}
      className="aria-pressed:bg-selection aria-pressed:text-foreground pointer-coarse:size-touch pointer-coarse:shrink"
    />
  )
}
