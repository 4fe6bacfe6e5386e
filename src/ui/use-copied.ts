import { useEffect, useState } from 'react'
import { translateNow } from '../i18n/translate-now'
import { copyText } from './copy-text'
import { say } from './say'

const feedbackTime = 2_000

/** Whether a button should still say that it has copied, and how to tell it that it just did. */
export function useCopied(): [isCopied: boolean, markCopied: () => void] {
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (copies === 0) return undefined
    const timer = setTimeout(() => setCopies(0), feedbackTime)
    return () => clearTimeout(timer)
  }, [copies])
  const markCopied = () => {
    setCopies((count) => count + 1)
    say(translateNow('common.copy.done'))
  }
  return [copies > 0, markCopied]
}

/** The same for a button that copies a text. */
export function useCopyText(): [isCopied: boolean, copy: (text: string) => void] {
  const [isCopied, markCopied] = useCopied()
  return [isCopied, (text) => void copyText(text).then((hasCopied) => hasCopied && markCopied())]
}
