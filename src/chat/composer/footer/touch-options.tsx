import { useId, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { readWords } from '../../../i18n/words'
import { useAttachables } from '../../../shell/chat/attachables'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { Icon } from '../../../ui/icons/icon'
import { SheetRow } from '../../../kit/pickers/picker-parts'
import type { ComposerTarget } from '../composer-types'
import { FileInput } from './attach-button'
import { FooterButton } from './footer-button'
import { permissionModeIcons, usePermissionMode } from './use-permission-mode'

/** For fingers: one button for what others have beside each other. What the agent may do unasked stays in sight. */
export function TouchOptions({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const filesRef = useRef<HTMLInputElement>(null)
  const permissionsId = useId()
  const open = () => setOpen(true)
  const { mode, modes, choose, isAvailable } = usePermissionMode(target, open)
  const hasReadback = useUIStore((state) => state.readbackEnabled)
  const close = () => setOpen(false)
  const attachables = useAttachables()

  return (
    <>
      <FooterButton label={t('chat.chatInput.actions.filesAndOptions')} aria-haspopup="dialog" onClick={open}>
        <Icon name="add" className="size-5" />
      </FooterButton>
      {mode !== 'ask' && (
        <FooterButton label={t(`chat.chatInput.permissionMode.${mode}`)} aria-haspopup="dialog" onClick={open}>
          <Icon {...iconOf(mode)} />
        </FooterButton>
      )}
      <FileInput ref={filesRef} />
      <MobileOverlay open={isOpen} title={t('chat.chatInput.actions.filesAndOptions')} onClose={close}>
        <SheetRow
          onClick={() => {
            filesRef.current?.click()
            close()
          }}
        >
          <Icon name="attachment-2" className="text-muted-foreground" />
          {t('chat.chatInput.actions.attachFiles')}
        </SheetRow>
        {attachables.map(({ id, icon, labelKey, choose: chooseFrom }) => (
          <SheetRow
            key={id}
            onClick={() => {
              close()
              chooseFrom(target.contextTarget)
            }}
          >
            <Icon name={icon} className="text-muted-foreground" />
            {readWords(labelKey, t)}
          </SheetRow>
        ))}
        {!target.side?.isActive && (
          <SheetRow role="switch" aria-checked={hasReadback} onClick={() => useUIStore.getState().setReadbackEnabled(!hasReadback)}>
            <Icon name="chat-ai-3" className="text-muted-foreground" />
            {t('chat.readback.title')}
            {hasReadback && <Icon name="check" className="ms-auto text-primary" />}
          </SheetRow>
        )}
        <h3 id={permissionsId} className="px-2 pt-3 pb-1.5 text-meta font-medium text-muted-foreground">{t('chat.chatInput.permissionMode.title')}</h3>
        <div role="group" aria-labelledby={permissionsId} className="flex flex-wrap gap-1.5 px-2">
          {modes.map((each) => (
            <Button
              key={each}
              variant="chip"
              size="touch"
              className="gap-1.5 px-3"
              disabled={!isAvailable}
              aria-pressed={each === mode}
              onClick={() => void choose(each)}
            >
              <Icon {...iconOf(each)} />
              {t(`chat.chatInput.permissionMode.${each}Short`)}
            </Button>
          ))}
        </div>
      </MobileOverlay>
    </>
  )
}

function iconOf(mode: keyof typeof permissionModeIcons) {
  const { icon, color } = permissionModeIcons[mode]
  return { name: icon, className: color }
}
