import { type RefObject, useEffect } from 'react'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { isVSCodeWebView } from '../../runtime/platform'
import { openExternalLink } from '../../ui/external-link'
import { isAppLink } from '../parsing/sanitize'
import { openWebLink } from './open-web-link'

export type LinkPolicy = {
  /** Opens an address of another application, after asking. */
  openAppLink(url: string): void
  openExternalHttp(url: string): void
  /** Answers whether the address was that of a session. */
  openSessionLink?(url: string, ownOrigins: readonly string[]): boolean
  ownOrigins: readonly string[]
}

/** Decides what a click on a link in a text does. Answers what undoes it. */
function attachMarkdownLinkPolicy(container: HTMLElement, policy: LinkPolicy): () => void {
  const controller = new AbortController()
  const { signal } = controller

  function handleClick(event: MouseEvent): void {
    const link = findLink(event)
    const address = link?.getAttribute('href') ?? ''
    if (!link || event.defaultPrevented) return
    if (policy.openSessionLink?.(address, policy.ownOrigins)) return event.preventDefault()
    if (isAppLink(address)) return takeAppLink(event, address)
    if (!namesPlace(address)) return event.preventDefault()
    if (!isPlainActivation(event) || !/^https?:$/.test(link.protocol)) return
    event.preventDefault()
    event.stopPropagation()
    policy.openExternalHttp(link.href)
  }

  function takeAppLink(event: MouseEvent, address: string): void {
    event.preventDefault()
    event.stopPropagation()
    policy.openAppLink(address)
  }

  container.addEventListener('click', handleClick, { signal })
  container.addEventListener(
    'auxclick',
    (event) => {
      const address = findLink(event)?.getAttribute('href')
      if (event.button !== 1 || address == null) return
      if (isAppLink(address)) takeAppLink(event, address)
      else if (!namesPlace(address)) event.preventDefault()
    },
    { signal },
  )
  // Dropped elsewhere, it would open without a question.
  const refuseDrag = (event: DragEvent) => isAppLink(findLink(event)?.getAttribute('href') ?? '') && event.preventDefault()
  container.addEventListener('dragstart', refuseDrag, { signal })
  return () => controller.abort()
}

/** Any other address begins at the page around it. A text has none: the browser would open this application once more. */
function namesPlace(address: string): boolean {
  return /^[a-z][a-z0-9+.-]*:|^\/\//i.test(address)
}

function findLink({ target }: Event): HTMLAnchorElement | null {
  return target instanceof Element ? target.closest('a') : null
}

/** With a key held, a person asks for a new tab or window. */
function isPlainActivation(event: MouseEvent): boolean {
  return event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey
}

// ---- links to sessions

type SessionLinkOpener = NonNullable<LinkPolicy['openSessionLink']>

let sessionLinkOpener: SessionLinkOpener | undefined

/** The transcript enters itself here: it knows the addresses of sessions and messages. */
export function registerSessionLinkOpener(opener: SessionLinkOpener): void {
  sessionLinkOpener = opener
}

export function useMarkdownLinkPolicy(containerRef: RefObject<HTMLElement | null>, directory: string): void {
  useEffect(() => {
    if (!containerRef.current) return undefined
    return attachMarkdownLinkPolicy(containerRef.current, {
      openAppLink: (url) => void openExternalLink(url),
      openExternalHttp: (url) => openWebLink(url, directory),
      openSessionLink: (url, ownOrigins) => !isVSCodeWebView() && (sessionLinkOpener?.(url, ownOrigins) ?? false),
      ownOrigins: [location.origin, URL.canParse(getApiBaseUrl()) ? new URL(getApiBaseUrl()).origin : ''].filter(Boolean),
    })
  }, [containerRef, directory])
}
