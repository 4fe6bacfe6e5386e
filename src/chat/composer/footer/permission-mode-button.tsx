import { useSafetyModeAvailability } from '../../../config/models/safety-mode'
import { useI18n } from '../../../i18n/i18n-provider'
import { useBtwPanelStore } from '../../../sessions/btw-panel-store'
import { usePinnedChatScope } from '../../../sessions/chat-scope'
import { setDraftPermissionMode } from '../../../sessions/drafts/session-draft'
import { type PermissionMode, useSessionUiStore } from '../../../sessions/session-ui-store'
import { useShortcutActions } from '../../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../../shell/ui-store'
import { usePermissionStore } from '../../../sync/requests/permission-store'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { resolveNewSessionPermissionMode, togglePermissionAutoAccept } from '../../requests/permission-modes'
import type { ComposerTarget } from '../composer-types'
import { FooterButton } from './footer-button'

const permissionModeIcons: Record<PermissionMode, { icon: IconName; color?: string }> = {
  ask: { icon: 'shield-user' },
  safety: { icon: 'shield-star', color: 'text-success' },
  auto: { icon: 'shield-check', color: 'text-info' },
}

/** A session that is still to be made, of a draft or a side question, takes the mode along. */
export function PermissionModeButton({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const { side, draftId } = target
  const sessionId = side?.isActive ? side.sessionId : target.sessionId
  const sideParentId = side?.isActive && !side.sessionId ? target.sessionId : null
  const isPinned = usePinnedChatScope() !== null
  const { available: safetyAvailable } = useSafetyModeAvailability()
  const defaultMode = useUIStore((state) => state.permissionDefaultMode)
  const sessionMode = usePermissionStore((state) => (sessionId ? state.getSessionMode(sessionId) : null))
  const draftMode = useSessionUiStore((state) => state.newSessionDraft.permissionMode)
  const sideMode = useBtwPanelStore(({ byParent }) => byParent[sideParentId ?? '']?.pendingPermissionMode)
  const mode = sessionMode ?? resolveNewSessionPermissionMode(sideParentId ? sideMode : draftMode, defaultMode) ?? 'ask'
  const isDraftOpen = draftId !== null || sideParentId !== null

  const setDraftMode = (next: PermissionMode) => {
    if (sideParentId) useBtwPanelStore.getState().setPanelState(sideParentId, { pendingPermissionMode: next })
    else setDraftPermissionMode(next)
  }
  const cycle = () => void togglePermissionAutoAccept({ sessionId, isDraftOpen, mode, safetyAvailable, setDraftMode })
  useShortcutActions({ toggle_permission_auto_accept: () => !isPinned && (sessionId !== null || isDraftOpen) && cycle() })

  const { icon, color } = permissionModeIcons[mode]
  return (
    <FooterButton label={t(`chat.chatInput.permissionMode.${mode}`)} className="w-auto min-w-7 px-1.25 font-normal" onClick={cycle}>
      <Icon name={icon} className={color} />
      <span className="hidden pe-0.5 @lg:inline">{t(`chat.chatInput.permissionMode.${mode}Short`)}</span>
    </FooterButton>
  )
}
