import { MarkdownContent } from '../../../markdown/markdown-content'
import { mergeClassNames } from '../../../ui/class-names'

type FormMarkdownProps = { content: string; size?: 'meta' | 'micro'; className?: string }

/** Markdown within a form or a tool's card, in the size and the colour of the text around it. */
export function FormMarkdown({ content, size, className }: FormMarkdownProps) {
  const classes = mergeClassNames(
    'form-markdown [&_.markdown-content]:text-[length:inherit] [&_.markdown-content]:text-inherit',
    size === 'meta' ? 'text-meta' : 'text-micro',
    className,
  )
  const plain = <div className={mergeClassNames('wrap-break-word whitespace-pre-wrap', classes)}>{content}</div>
  return <MarkdownContent content={content} variant="tool" className={classes} fallbackContent={plain} />
}
