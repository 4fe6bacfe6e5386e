import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import type { ComposerTarget } from '../composer-types'
import { FooterButton } from './footer-button'
import { permissionModeIcons, usePermissionMode } from './use-permission-mode'

export function PermissionModeButton({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const { mode, cycle } = usePermissionMode(target)
  const { icon, color } = permissionModeIcons[mode]
  return (
    <FooterButton label={t(`chat.chatInput.permissionMode.${mode}`)} className="w-auto min-w-7 px-1.25 font-normal" onClick={cycle}>
      <Icon name={icon} className={color} />
      <span className="hidden pe-0.5 @lg:inline">{t(`chat.chatInput.permissionMode.${mode}Short`)}</span>
    </FooterButton>
  )
}
