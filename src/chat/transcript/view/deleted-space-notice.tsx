import { useEffect } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSessionQueue } from '../../../sessions/queue/message-queue-store'
import { Button } from '../../../ui/button'
import { useCopyText } from '../../../ui/use-copied'
import { useComposerText, writtenText } from '../../composer/content/composer-texts'
import { gatherFromFormerFolders } from '../../composer/content/former-folders'
import { useComposerTarget } from '../../composer/use-composer-target'

/** In the composer's place once the isolated space of a chat is gone. What was written there and never sent can still be taken along. */
export function DeletedSpaceNotice({ name }: { name: string }) {
  const { t } = useI18n()
  const { target } = useComposerTarget()
  const { messages } = useSessionQueue(target.queueTarget)
  const written = useComposerText(target.identity, writtenText)
  const text = [...messages.map(({ content }) => content), written].filter((part) => part.trim()).join('\n\n')
  // A window that opens with this chat takes it for one of the project at first.
  useEffect(() => {
    let isCurrent = true
    void gatherFromFormerFolders(target, () => isCurrent)
    return () => void (isCurrent = false)
  }, [target])
  const [isCopied, copy] = useCopyText()
  return (
    <div className="chat-input-column flex flex-col gap-2 rounded-xl border bg-background px-3.5 py-2.5 text-muted-foreground">
      <p role="status" className="text-center text-balance">
        {t('spaces.strip.deleted', { name })}
      </p>
      {text !== '' && (
        <div className="flex items-center gap-2 border-t pt-2">
          <p className="line-clamp-3 min-w-0 grow wrap-anywhere whitespace-pre-wrap text-foreground">
            <bdi>{text}</bdi>
          </p>
          <Button variant="outline" size="xs" className="mv-touch-target shrink-0" onClick={() => copy(text)}>
            {t(isCopied ? 'spaces.deleted.copied' : 'spaces.deleted.copy')}
          </Button>
        </div>
      )}
    </div>
  )
}
