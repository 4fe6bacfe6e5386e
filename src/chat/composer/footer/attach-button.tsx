import { type Ref, useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { attachPickedFiles } from '../../attachments/attach-files'
import { FooterButton } from './footer-button'

export function AttachButton() {
  const { t } = useI18n()
  const inputRef = useRef<HTMLInputElement>(null)
  return (
    <>
      <FooterButton label={t('chat.chatInput.actions.attachFiles')} onClick={() => inputRef.current?.click()}>
        <Icon name="attachment-2" />
      </FooterButton>
      <FileInput ref={inputRef} />
    </>
  )
}

/** A click on it asks for the files. */
export function FileInput({ ref }: { ref: Ref<HTMLInputElement> }) {
  return (
    <input
      ref={ref}
      type="file"
      multiple
      hidden
      onChange={({ currentTarget: input }) => {
        void attachPickedFiles([...(input.files ?? [])])
        // The same file can be chosen again.
        input.value = ''
      }}
    />
  )
}
