import { type ComponentProps, type MouseEvent, type ReactNode, useState } from 'react'
import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { parseUrl } from '../../../lib/parse-url'
import { openWebLink } from '../../../markdown/links/open-web-link'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'

/** Tools are given and answer all kinds of addresses. Only those of the web become links. */
export function isWebAddress(text: string): boolean {
  return /^https?:\/\/\S+$/i.test(text) && URL.canParse(text)
}

/** With a key held, the click is the browser's. */
export function WebLink({ href, ...props }: ComponentProps<'a'> & { href: string }) {
  const open = (event: MouseEvent) => {
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return
    event.preventDefault()
    event.stopPropagation()
    openWebLink(href)
  }
  return <a href={href} target="_blank" rel="noopener noreferrer" onClick={open} {...props} />
}

/**
 * The icon of a site. The fallback stands in until it has loaded, and for good when there is none. What an agent in an isolated space
 * writes into the name of a site would get past its gate with the question for the icon.
 */
export function Favicon({ url, fallback }: { url: string; fallback?: ReactNode }) {
  const [status, setStatus] = useState<'loading' | 'loaded' | 'failed'>('loading')
  const isOfSpace = spaceIdOfDirectory(useChatDirectory()) !== null
  const origin = isWebAddress(url) && !isOfSpace ? parseUrl(url)?.origin : undefined
  return (
    <>
      {status !== 'loaded' && fallback}
      {origin && status !== 'failed' && (
        <img
          src={`${origin}/favicon.ico`}
          alt=""
          loading="lazy"
          decoding="async"
          referrerPolicy="no-referrer"
          className={status === 'loaded' ? 'size-3.5 shrink-0 rounded-sm' : 'absolute size-0'}
          onLoad={() => setStatus('loaded')}
          onError={() => setStatus('failed')}
        />
      )}
    </>
  )
}
