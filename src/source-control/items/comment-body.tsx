import { MarkdownContent } from '../../markdown/markdown-content'

/** A text from a host. What strangers have written there may hold HTML, which takes effect only as far as it is harmless. */
export function HostText({ text }: { text: string }) {
  return <MarkdownContent content={text} variant="tool" enableFileReferences={false} allowRawHtml className="wrap-anywhere" />
}
