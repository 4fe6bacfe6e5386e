import { createContext, type RefObject, useContext, useEffect } from 'react'
import { linearPictures } from '../../contract/linear'
import { originOf, type SourceControlContext } from '../../contract/source-control'
import { parseUrl } from '../../lib/parse-url'
import { loadableAddress } from '../../runtime/loadable-address'
import { isVSCodeWebView } from '../../runtime/platform'
import { signedAsset } from '../../runtime/signed-asset'
import { ensureRealtimeAuthToken } from '../../runtime/url-token'

type Place = SourceControlContext | { provider: 'linear'; workspaceId: string }

/** The repository, or the workspace of Linear, that the texts below belong to. */
export const TextPlace = createContext<Place | null>(null)

/** What people drag into their texts at GitHub lies there. */
const githubStore = /(^|\.)githubusercontent\.com$/

/**
 * The address at the host of a picture in a text. Null: it lies elsewhere, where loading it would tell a stranger that somebody reads
 * this.
 */
export function findHostPicture(source: string, place: Place): string | null {
  if (place.provider === 'linear') return parseUrl(source)?.origin === linearPictures ? source : null
  const origin = originOf(place)
  // GitLab writes them without their project.
  if (source.startsWith('/uploads/')) return place.provider === 'gitlab' ? `${origin}/${place.owner}/${place.repo}${source}` : null
  const url = parseUrl(source)
  const isThere = url?.origin === origin || (place.provider === 'github' && url?.protocol === 'https:' && githubStore.test(url.hostname))
  return url && isThere ? url.href : null
}

function pictureCall(place: Place, url: string): string {
  if (place.provider === 'linear') return signedAsset('/api/linear/picture', { workspaceId: place.workspaceId, url })
  const { provider, instance, accountId } = place
  return signedAsset('/api/source-control/picture', { provider, instance, accountId, url })
}

async function loadPicture(place: Place, url: string): Promise<HTMLImageElement> {
  await ensureRealtimeAuthToken()
  const image = new Image()
  image.src = await loadableAddress(pictureCall(place, url))
  await image.decode()
  return image
}

/** Shows the pictures that lie at the host itself, in place of their names. The server fetches them with the user's account. */
export function useHostPictures(text: RefObject<HTMLElement | null>): void {
  // The place as text, which changes only when what it says does.
  const key = JSON.stringify(useContext(TextPlace))
  useEffect(() => {
    const container = text.current
    const place = JSON.parse(key) as Place | null
    if (!container || !place || isVSCodeWebView()) return undefined
    const seen = new WeakSet<Element>()
    const show = async (element: Element, source: string) => {
      const address = findHostPicture(source, place)
      if (!address || seen.has(element)) return
      seen.add(element)
      const image = await loadPicture(place, address).catch(() => null)
      if (!image || !element.isConnected) return
      image.alt = element.getAttribute('alt') ?? element.textContent ?? ''
      element.replaceWith(image)
    }
    const scan = () => {
      for (const label of container.querySelectorAll('a[href] > [data-morvalen-markdown-image-label]'))
        void show(label, label.parentElement!.getAttribute('href')!)
      for (const image of container.querySelectorAll('img[data-file-src]')) void show(image, image.getAttribute('data-file-src')!)
    }
    const changes = new MutationObserver(scan)
    changes.observe(container, { childList: true, subtree: true })
    scan()
    return () => changes.disconnect()
  }, [text, key])
}
