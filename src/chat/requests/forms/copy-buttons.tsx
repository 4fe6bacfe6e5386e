/*
 * Two icon buttons that put a form on the clipboard, one as Markdown and one as the whole request
 * in indented JSON. Both go through one local `copy`, which writes the text and tells the outcome
 * in a toast.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { copyTextToClipboard } from '../../../runtime/clipboard'
import type { FormRequest } from '../../../runtime/opencode/records'
import { IconButton } from '../../../ui/icon-button'
import { toast } from '../../../ui/toast'
import { formToMarkdown } from './form-fields'

export function FormCopyButtons({ form }: { form: FormRequest }) {
  const { t } = useI18n()
  async function copy(text: string, done: TranslationKey): Promise<void> {
    // A failed copy is read from `ok` in the result, so the user gets an error toast and not a
    // false success.
    if ((await copyTextToClipboard(text)).ok) toast.success(t(done))
    else toast.error(t('chat.questionCard.copyFailed'))
  }
  return (
    <span className="mv-touch-buttons flex shrink-0 pointer-coarse:-my-1.5">
      <IconButton
        icon="file-copy"
        iconClassName="size-3.5"
        label={t('chat.questionCard.copyMarkdown')}
        onClick={() => void copy(formToMarkdown(form), 'chat.questionCard.copiedMarkdown')}
      />
      <IconButton
        icon="braces"
        iconClassName="size-3.5"
        label={t('chat.questionCard.copyJson')}
        onClick={() => void copy(JSON.stringify(form, null, 2), 'chat.questionCard.copiedJson')}
      />
    </span>
  )
}
