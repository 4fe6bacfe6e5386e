/*
 * Lets the user attach files through a hidden file input, and offers further kinds of attachment
 * when some are registered. With none registered the button opens the file dialog at once;
 * otherwise it opens a menu whose first item does the same and whose others call their own
 * `choose`. Files come back through the input's change event, which settles the chat they belong
 * to and passes them on.
 */
import { type Ref, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { readWords } from '../../../i18n/words'
import { useFocusReturn } from '../../../kit/pickers/use-focus-return'
import { useAttachables } from '../../../shell/chat/attachables'
import { EntryIcon } from '../../../ui/icons/entry-icon'
import { Icon } from '../../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import type { ComposerTarget } from '../composer-types'
import { attachGivenFiles } from '../intake/attach-pasted'
import { FooterButton } from './footer-button'

/** Asks for files; where something else can be attached, too, first what it is to be. */
export function AttachButton({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const inputRef = useRef<HTMLInputElement>(null)
  const attachables = useAttachables()
  const [isOpen, setOpen] = useState(false)
  // The menu content has `finalFocus` off, so it doesn't move the focus itself on closing; that is
  // left to this hook, which follows the open state.
  useFocusReturn(isOpen)
  const chooseFiles = () => inputRef.current?.click()
  const files = t('chat.chatInput.actions.attachFiles')
  return (
    <>
      {attachables.length === 0 ? (
        <FooterButton label={files} onClick={chooseFiles}>
          <Icon name="attachment-2" />
        </FooterButton>
      ) : (
        <DropdownMenu open={isOpen} onOpenChange={setOpen}>
          <DropdownMenuTrigger asChild>
            <FooterButton label={t('chat.chatInput.actions.attach')}>
              <Icon name="attachment-2" />
            </FooterButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent side="top" finalFocus={false}>
            <DropdownMenuItem onSelect={chooseFiles}>
              <Icon name="attachment-2" />
              {files}
            </DropdownMenuItem>
            {attachables.map(({ id, icon, iconSrc, labelKey, choose }) => (
              <DropdownMenuItem key={id} onSelect={() => choose(target.contextTarget)}>
                <EntryIcon {...{ icon, iconSrc }} />
                {readWords(labelKey, t)}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      <FileInput ref={inputRef} target={target} />
    </>
  )
}

/** A click on it asks for the files. */
export function FileInput({ ref, target }: { ref: Ref<HTMLInputElement>; target: ComposerTarget }) {
  // Holds the target of the click that opened the dialog, because `target` may be another one when
  // the files arrive. A cancelled dialog fires no change event, so the value then stays until the
  // next click overwrites it.
  const askedFor = useRef<ComposerTarget | null>(null)
  return (
    <input
      ref={ref}
      type="file"
      multiple
      hidden
      onClick={() => void (askedFor.current = target)}
      onChange={({ currentTarget: input }) => {
        // The window may show another chat by now. A draft takes its message along when it only gets another folder.
        const asked = askedFor.current ?? target
        // Cleared once used, so that a change without a click before it falls back on the current
        // target.
        askedFor.current = null
        // Without the null check two ordinary sessions would pass for the same draft, as null
        // equals null, and the files would land in the chat shown now. Asked in draft 3, which has
        // since moved to another folder, they go to its present identity; asked in a session while
        // draft 3 is now shown, they go to that session.
        const isSameDraft = target.draftId !== null && target.draftId === asked.draftId
        // The list is spread into an array before the input is emptied below, since emptying it
        // also clears its files and nothing waits for the attaching to finish.
        void attachGivenFiles((isSameDraft ? target : asked).identity, null, [...(input.files ?? [])])
        // The same file can be chosen again.
        input.value = ''
      }}
    />
  )
}
