/*
 * Shows the keyboard shortcuts in two columns, with tips below the shorter one. The dialog works
 * out once per render which actions are usable, and this set goes both to listHelpSections, which
 * makes the rows, and to the tips. The keys that the user chose come from the UI store, so a
 * change there redraws an open dialog. Column and ShortcutRow only lay out what they are given,
 * apart from the hint about keys that the browser keeps.
 */
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { isWebRuntime } from '../../runtime/platform'
import { useInstalledAppMode } from '../../runtime/window-mode'
import { getShortcutBinding, listUsableShortcutActions, type ShortcutActionId } from '../../shell/shortcuts/actions'
import { KeyCap } from '../../shell/shortcuts/key-cap'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { terminalActions } from '../keys/window-keys'
import { listHelpSections, type HelpRow, type HelpSection } from './help-sections'

/** All shortcuts that do something in this window now, with the keys the user chose for them. */
export function HelpDialog() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isHelpDialogOpen)
  const setOpen = useUIStore((state) => state.setHelpDialogOpen)
  const overrides = useUIStore((state) => state.shortcutOverrides)
  // Nothing subscribes to what is usable; the list is made anew on each render. Opening the dialog
  // changes isOpen and so causes a render, which brings the list up to date.
  const usable = new Set<string>(listUsableShortcutActions().map(({ id }) => id))
  const sections = listHelpSections(usable, overrides)
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent className="max-h-[calc(100%-2rem)] max-w-[min(72rem,100%-1.5rem)] gap-0 overflow-hidden p-0">
        <DialogHeader className="border-b px-5 py-4">
          <DialogTitle className="flex items-center justify-center gap-2 sm:justify-start">
            <Icon name="command" className="text-muted-foreground" />
            {t('helpDialog.title')}
          </DialogTitle>
          <DialogDescription>{t('helpDialog.description')}</DialogDescription>
        </DialogHeader>
        <ScrollableOverlay outerClassName="min-h-0" fillContainer={false} disableHorizontal tabIndex={0} aria-label={t('helpDialog.title')}>
          {/* Side by side, the tips fill up the shorter column. */}
          <div className="grid gap-x-12 gap-y-6 px-5 pt-4 pb-6 lg:grid-cols-2 lg:grid-rows-[auto_1fr]">
            <Column sections={sections.filter(({ column }) => column === 'left')} />
            <Column className="lg:row-span-2" sections={sections.filter(({ column }) => column === 'right')} />
            <Tips usable={usable} />
          </div>
        </ScrollableOverlay>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The dialog calls this once for each side, and the sections keep the order in which
 * listHelpSections gave them.
 */
function Column({ sections, className = '' }: { sections: readonly HelpSection[]; className?: string }) {
  const { t } = useI18n()
  // An empty container would still take a cell of the grid, with the gap around it.
  if (sections.length === 0) return null
  return (
    <div className={`flex min-w-0 flex-col gap-6 ${className}`}>
      {sections.map(({ titleKey, rows }) => (
        <section key={titleKey}>
          <h3 className="mb-1 text-meta font-medium text-muted-foreground">{t(titleKey)}</h3>
          <ul>
            {rows.map((row) => (
              <ShortcutRow key={row.textKey} {...row} />
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}

/**
 * A row without keys is still shown, with the label for unassigned shortcuts in place of the keys.
 * Only real keys are forced to run from left to right; the label is translated text and follows
 * the direction of the language.
 */
function ShortcutRow({ icon, textKey, keys, isKeptByBrowser }: HelpRow) {
  const { t } = useI18n()
  // The hook stands first so that it runs on every render; behind the && it could be skipped,
  // which React doesn't allow. The hint needs both: a web runtime, and a window that isn't the
  // installed application.
  const isInBrowserTab = !useInstalledAppMode() && isWebRuntime()
  return (
    <li className="py-1">
      <div className="flex items-center gap-2">
        <Icon name={icon} className="shrink-0 text-muted-foreground" />
        {t(textKey)}
        <span aria-hidden="true" className="mb-1.5 min-w-4 grow self-end border-b border-dotted border-border-strong" />
        {keys ? <KeyCap dir="ltr">{keys}</KeyCap> : <KeyCap>{t('settings.morvalen.keyboardShortcuts.unassigned')}</KeyCap>}
      </div>
      {isKeptByBrowser && isInBrowserTab && <p className="ps-6 text-meta text-muted-foreground">{t('helpDialog.keptByBrowser')}</p>}
    </li>
  )
}

/**
 * Takes the set from the dialog instead of asking again, so that tips and rows agree on what is
 * usable within one render.
 */
function Tips({ usable }: { usable: ReadonlySet<string> }) {
  const { t } = useI18n()
  const overrides = useUIStore((state) => state.shortcutOverrides)
  // Looks up the binding with the user's changes applied, then formats it. The fallback is passed
  // only for the command palette, whose tip needs some words in the place of the keys.
  const keysOf = (action: ShortcutActionId, fallback?: string) => formatShortcutBinding(getShortcutBinding(action, overrides), fallback)
  const shortcut = keysOf('open_command_palette', t('settings.morvalen.keyboardShortcuts.unassigned'))
  // Two filters work here: the first drops actions that can't be used in this window, the second
  // those whose keys come out as an empty text. With two actions left, one of them without keys,
  // the list names just the other.
  const shortcuts = formatList(
    terminalActions
      .filter((action) => usable.has(action))
      .map((action) => keysOf(action))
      .filter(Boolean),
  )
  // The terminal tip is added only when the list of shortcuts has text, so it never appears with a
  // gap where the keys belong. The finished sentences also serve as React keys below, so no two
  // tips may read the same.
  const tips = [
    t('helpDialog.proTips.commandPalette', { shortcut }),
    t('helpDialog.proTips.recentSessions'),
    t('helpDialog.proTips.leaderSequences'),
    ...(shortcuts ? [t('helpDialog.proTips.terminal', { shortcuts })] : []),
  ]
  return (
    <section>
      <h3 className="mb-1 text-meta font-medium text-muted-foreground">{t('helpDialog.section.tips')}</h3>
      <ul className="text-muted-foreground">
        {tips.map((tip) => (
          <li key={tip} className="flex gap-1.5 py-0.5">
            <span aria-hidden="true">•</span>
            {tip}
          </li>
        ))}
      </ul>
    </section>
  )
}
