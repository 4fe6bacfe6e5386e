/*
 * Draws a parsed commit message or pull request description as a card with a heading and a copy
 * button. The `kind` of the result picks the icon, the title and the layout of the body, while the
 * copied text comes from `generatedResultText` and not from what is on screen.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { IconButton } from '../../../ui/icon-button'
import { useCopyText } from '../../../ui/use-copied'
import { type GeneratedResult, generatedResultText } from './generated-result'

export function GeneratedResultCard({ result }: { result: GeneratedResult }) {
  const { t } = useI18n()
  const [isCopied, copy] = useCopyText()
  // TypeScript narrows `result` through this constant, which is why the branches below may read
  // `subject` or `title` without a check of their own. That works as long as it stays a `const`
  // and `result` is not reassigned.
  const isCommit = result.kind === 'commit'
  return (
    <div data-component="generated-json-result" className="group/result overflow-hidden rounded-[10px] border">
      <div className="flex h-9 items-center gap-2 border-b bg-muted ps-3 pe-1">
        <Icon name={isCommit ? 'git-commit' : 'git-pull-request'} className="size-3.5 text-muted-foreground" />
        <span className="flex-1 font-medium">{t(`chat.generatedResult.${isCommit ? 'commit' : 'pullRequest'}.title`)}</span>
        <IconButton
          icon={isCopied ? 'check' : 'file-copy'}
          label={t(`chat.generatedResult.actions.${isCopied ? 'copied' : 'copy'}`)}
          className="group-hover/result:opacity-100 focus-visible:opacity-100 md:pointer-fine:opacity-0"
          iconClassName={isCopied ? 'size-3.5 text-success' : 'size-3.5'}
          onClick={() => copy(generatedResultText(result))}
        />
      </div>
      <div className="flex flex-col gap-2 p-3 text-ui-header wrap-break-word">
        {isCommit ? (
          <>
            <p dir="auto" className="font-medium">
              {result.subject}
            </p>
            {result.highlights.length > 0 && (
              <ul dir="auto" className="list-disc space-y-0.5 ps-5 marker:text-muted-foreground">
                {result.highlights.map((highlight, index) => (
                  <li key={index}>{highlight}</li>
                ))}
              </ul>
            )}
          </>
        ) : (
          <>
            <Field label={t('chat.generatedResult.pullRequest.titleLabel')} text={result.title} />
            <Field label={t('chat.generatedResult.pullRequest.bodyLabel')} text={result.body} />
          </>
        )}
      </div>
    </div>
  )
}

function Field({ label, text }: { label: string; text: string }) {
  // The parser accepts a pull request with just a title or just a body and sets the other to an
  // empty string. Its label goes too, rather than stand above nothing.
  if (!text) return null
  return (
    <div>
      <div className="text-micro font-medium tracking-wide text-muted-foreground uppercase">{label}</div>
      <p dir="auto" className="whitespace-pre-wrap">
        {text}
      </p>
    </div>
  )
}
