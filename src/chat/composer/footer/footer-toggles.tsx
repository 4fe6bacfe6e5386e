/*
 * Two footer toggles, for the expanded input and for readback, each showing its current shortcut
 * in the tooltip. Their state lives outside, in the chat scope and the UI store, so other controls
 * can change it and the buttons follow.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { useExpandedInput } from '../../../sessions/chat-scope'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { useUIStore } from '../../../shell/ui-store'
import { Icon } from '../../../ui/icons/icon'
import { FooterButton } from './footer-button'

/**
 * The selector returns the finished text, so a changed override wakes the button only if its own
 * label comes out different.
 */
function useShortcutText(id: string): string {
  return useUIStore(({ shortcutOverrides }) => formatShortcutBinding(getShortcutBinding(id, shortcutOverrides)))
}

export function FocusModeToggle() {
  const { t } = useI18n()
  const { expanded, setExpanded } = useExpandedInput()
  const shortcut = useShortcutText('expand_input')
  // `aria-pressed` does more than tell the state: the footer's narrow layout looks for it to keep
  // a toggle that is on visible for longer.
  return (
    <FooterButton
      label={t('chat.chatInput.focusMode.label')}
      hint={shortcut}
      aria-pressed={expanded}
      className="aria-pressed:text-primary"
      onClick={() => setExpanded(!expanded)}
    >
      <Icon name={expanded ? 'fullscreen-exit' : 'fullscreen'} />
    </FooterButton>
  )
}

export function ReadbackToggle() {
  const { t } = useI18n()
  const isOn = useUIStore((state) => state.readbackEnabled)
  const shortcut = useShortcutText('readback_once')
  // Here the label changes with the state as well, whereas the focus toggle keeps one label and
  // changes its icon.
  return (
    <FooterButton
      label={t(isOn ? 'chat.readback.toggle.on' : 'chat.readback.toggle.off')}
      hint={t('chat.readback.toggleHint', { shortcut })}
      aria-pressed={isOn}
      className="text-faint-foreground aria-pressed:text-info"
      onClick={() => useUIStore.getState().setReadbackEnabled(!isOn)}
    >
      <Icon name="chat-ai-3" />
    </FooterButton>
  )
}
