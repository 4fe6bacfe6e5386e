/*
 * Draws the button that opens the sheet, a second one that shows any mode other than 'ask', and
 * the file input that the sheet triggers. The open state, the input's ref and the single
 * `usePermissionMode` result live here, because buttons, shortcut and sheet share them.
 */
import { useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { lateView } from '../../../ui/late-view'
import type { ComposerTarget } from '../composer-types'
import { FileInput } from './attach-button'
import { FooterButton } from './footer-button'
import { PermissionModeIcon } from './permission-mode-icon'
import { usePermissionMode } from './use-permission-mode'

/**
 * The module has no default export, so `then` picks the named component out of it.
 */
const TouchOptionsSheet = lateView(() => import('./touch-options-sheet').then((module) => module.TouchOptionsSheet), {
  isInFirstPicture: true,
})

/** For fingers and small windows: one button for what others have beside each other. What the agent may do unasked stays in sight. */
export function TouchOptions({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // Null until the input is mounted; the `?.` in `onPickFiles` then makes a pick do nothing.
  const filesRef = useRef<HTMLInputElement>(null)
  const open = () => setOpen(true)
  // Called here, not in the sheet, so the shortcut can open a sheet that is still closed.
  const permissions = usePermissionMode(target, open)
  const { mode } = permissions

  return (
    <>
      <FooterButton label={t('chat.chatInput.actions.filesAndOptions')} aria-haspopup="dialog" onClick={open}>
        <Icon name="add" className="size-5" />
      </FooterButton>
      {mode !== 'ask' && (
        <FooterButton label={t(`chat.chatInput.permissionMode.${mode}`)} aria-haspopup="dialog" onClick={open}>
          <PermissionModeIcon mode={mode} />
        </FooterButton>
      )}
      <FileInput ref={filesRef} target={target} />
      <TouchOptionsSheet
        target={target}
        permissions={permissions}
        isOpen={isOpen}
        onPickFiles={() => filesRef.current?.click()}
        onClose={() => setOpen(false)}
      />
    </>
  )
}
