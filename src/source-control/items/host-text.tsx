import { useRef } from 'react'
import { MarkdownContent } from '../../markdown/markdown-content'
import { useHostPictures } from './host-pictures'

/** A text from a host. What strangers have written there may hold HTML, which takes effect only as far as it is harmless. */
export function HostText({ text }: { text: string }) {
  const ref = useRef<HTMLDivElement>(null)
  useHostPictures(ref)
  return (
    <div ref={ref}>
      <MarkdownContent content={text} variant="tool" enableFileReferences={false} allowRawHtml className="wrap-anywhere" />
    </div>
  )
}
