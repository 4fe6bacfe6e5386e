/*
 * Draws output text, either as one DOM text node that is updated by hand or as a coloured code
 * block, and offers a button that copies it. The hand-made node serves streams, plain text and
 * code too long to colour.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { CodeBlock } from '../../../markdown/code/code-block'
import { copyTextToClipboard } from '../../../runtime/clipboard'
import { toast } from '../../../ui/toast'
import { SmallIconButton } from '../../../ui/small-icon-button'

/** Plain text in one node: what streams in is appended, so that a selection in it stays. */
export function StreamingOutputText({ output }: { output: string }) {
  const block = useRef<HTMLPreElement>(null)
  // Mirrors what the text node holds. It is a ref because changing it must not cause a render.
  const shown = useRef('')
  // Layout effects of children run before those of their parents, so the text is in place when the
  // surrounding surface measures its height to scroll to the end.
  useLayoutEffect(() => {
    // The `pre` is rendered without children, so React leaves this node alone.
    const node = (block.current!.firstChild ?? block.current!.appendChild(document.createTextNode(''))) as Text
    // Going from "ab" to "abc" appends "c"; going from "ab" to "xb" replaces the whole text.
    if (output.startsWith(shown.current)) node.appendData(output.slice(shown.current.length))
    else node.data = output
    shown.current = output
  }, [output])
  return (
    <pre
      ref={block}
      dir="ltr"
      className="px-3 py-2 text-left font-mono text-code whitespace-pre-wrap text-code-foreground wrap-anywhere [unicode-bidi:plaintext]"
    />
  )
}

/** An element for each word of more than this would stall the page. */
const longestColoured = 60_000

export function OutputCode({ code, language }: { code: string; language: string }) {
  if (language === 'text' || code.length > longestColoured) return <StreamingOutputText output={code} />
  return <CodeBlock code={code} language={language} wrap className="bg-transparent px-3 py-2" />
}

export function CopyOutputButton({ output }: { output: string }) {
  const { t } = useI18n()
  // Each copy stores a new object, so a second press restarts the timer even for the same text.
  // Keeping the text with it lets the check mark vanish as soon as `output` changes.
  const [copied, setCopied] = useState<{ output: string } | null>(null)
  useEffect(() => {
    if (!copied) return undefined
    const timer = setTimeout(() => setCopied(null), 1200)
    return () => clearTimeout(timer)
  }, [copied])

  async function copy(): Promise<void> {
    if ((await copyTextToClipboard(output)).ok) setCopied({ output })
    else toast.error(t('chat.toolPart.copyOutputFailed'))
  }
  const isCopied = copied?.output === output
  const label = t(isCopied ? 'chat.toolPart.copiedOutput' : 'chat.toolPart.copyOutput')
  return <SmallIconButton icon={isCopied ? 'check' : 'file-copy'} label={label} onPress={() => void copy()} />
}
