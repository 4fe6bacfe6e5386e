/*
 * Draws one settings row for a system-wide shortcut: its label and description, the current keys,
 * a button for choosing others, and a reset button where the caller offers one. It keeps no state.
 * The shell's status comes in through `shortcut`, and clicks go out through the callbacks with the
 * row's id, so the caller decides what a change means and when the buttons are locked.
 */
import { useId } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { findShortcutAction } from '../../shell/shortcuts/actions'
import { isUnassignedShortcut } from '../../shell/shortcuts/binding'
import { Button } from '../../ui/button'
import { ShortcutKeys } from '../pages/shortcuts/shortcut-keys'
import type { GlobalShortcut } from './shell-settings'

export type GlobalShortcutId = 'mini_chat_global' | 'quake_mode_global'

/**
 * The ids double as shortcut action ids, because `findShortcutAction` gets the same value. `name`
 * is put into translation keys twice, once as it is and once with `Description` after it, so both
 * texts must exist.
 */
const texts = {
  mini_chat_global: { name: 'miniChatGlobalShortcut', item: 'sessions.desktop-mini-chat-global-shortcut' },
  quake_mode_global: { name: 'quakeModeShortcut', item: 'sessions.desktop-quake-mode-shortcut' },
} as const

type GlobalShortcutRowProps = {
  id: GlobalShortcutId
  shortcut: GlobalShortcut
  isBusy: boolean
  onEdit: (id: GlobalShortcutId) => void
  /** Left out: there is nothing to go back from. */
  onReset?: (id: GlobalShortcutId) => unknown
}

export function GlobalShortcutRow({ id, shortcut: { combo, active }, isBusy, onEdit, onReset }: GlobalShortcutRowProps) {
  const { t } = useI18n()
  // The button ids are built from this one. Each button is named by its own text and then the
  // row's label.
  const labelId = useId()
  const { name, item } = texts[id]
  // Keys count as taken when some are set but the shell doesn't hold them. Null and the unassigned
  // binding stand for no keys, so they keep the ordinary description.
  const isTaken = combo !== null && !isUnassignedShortcut(combo) && !active
  return (
    <SettingsCardRow
      label={t(`settings.morvalen.desktopNetwork.field.${name}`)}
      labelId={labelId}
      description={
        isTaken ? (
          <span className="text-warning">{t('settings.morvalen.desktopNetwork.field.shortcutInactive')}</span>
        ) : (
          t(`settings.morvalen.desktopNetwork.field.${name}Description`)
        )
      }
      settingsItem={item}
    >
      <div className="flex items-center gap-2">
        <ShortcutKeys action={findShortcutAction(id)!} binding={combo ?? ''} />
        <Button
          id={`${labelId}edit`}
          variant="outline"
          size="sm"
          disabled={isBusy}
          aria-labelledby={`${labelId}edit ${labelId}`}
          onClick={() => onEdit(id)}
        >
          {t('settings.morvalen.desktopNetwork.actions.chooseKeys')}
        </Button>
        {onReset && (
          <Button
            id={`${labelId}reset`}
            variant="ghost"
            size="sm"
            disabled={isBusy}
            aria-labelledby={`${labelId}reset ${labelId}`}
            onClick={() => void onReset(id)}
          >
            {t('settings.common.actions.reset')}
          </Button>
        )}
      </div>
    </SettingsCardRow>
  )
}
