import { useCallback } from 'react'
import { AnchoredLayer, rectOfRange } from '../../chat/quotes/anchored-layer'
import { useCommentKeys } from '../../chat/quotes/use-comment-keys'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'

/** Floats above selected text. Whoever begins to type is writing a comment, too. */
export function SelectionCommentButton({ range, onComment }: { range: Range; onComment: (text: string) => void }) {
  const { t } = useI18n()
  useCommentKeys(onComment)
  return (
    <AnchoredLayer
      role="toolbar"
      aria-label={t('chat.textSelection.label')}
      getAnchorRect={useCallback(() => rectOfRange(range), [range])}
      // A press would end the selection before the click.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Button variant="ghost" size="sm" className="px-2 text-foreground pointer-coarse:h-touch" onClick={() => onComment('')}>
        <Icon name="chat-1" className="size-3.5 text-muted-foreground" />
        {t('chat.textSelection.comment')}
      </Button>
    </AnchoredLayer>
  )
}
