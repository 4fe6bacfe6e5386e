/*
 * Gives a failed video from the raw file route one new address, and puts text in its place when
 * that fails too or the source is another one. The listener hands videos without the loaded mark
 * to retry, which renews the token, signs the address again and passes it to playOn. The set of
 * retried videos links one failure to the next.
 */
import { urlTokenParameter } from '../../contract/url-token'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { loadableAddress } from '../../runtime/loadable-address'
import { signedAsset } from '../../runtime/signed-asset'
import { ensureRuntimeUrlToken } from '../../runtime/url-token'
import { loadedVideoName } from './image-loader'
import { isExternalSource } from './media-sources'
import { playOn } from './play-on'

const retried = new WeakSet<HTMLVideoElement>()

/**
 * A video of the window's own server fails when the token in its address has run out: it gets a new one. When that doesn't
 * play either, its name takes its place. Answers what ends this.
 */
export function attachVideoTokenRetry(container: HTMLElement): () => void {
  function handleError({ target }: Event): void {
    const video = target instanceof HTMLSourceElement ? target.closest('video') : target
    if (video instanceof HTMLVideoElement && !video.hasAttribute(loadedVideoName)) void retry(video)
  }
  // Error events of media elements do not bubble, so the container sees them only in the capture
  // phase.
  container.addEventListener('error', handleError, { capture: true })
  return () => container.removeEventListener('error', handleError, { capture: true })
}

async function retry(video: HTMLVideoElement): Promise<void> {
  const source = video.getAttribute('src') ?? ''
  if (retried.has(video) || !isRuntimeFile(source)) return showName(video, source)
  // Marked before the first wait, so that another error meanwhile shows the name instead of asking
  // for a second token.
  retried.add(video)
  try {
    await ensureRuntimeUrlToken(getApiBaseUrl())
    if (!video.isConnected) return
    const { searchParams } = new URL(source, location.href)
    // The old token must not travel along into the newly signed address.
    searchParams.delete(urlTokenParameter)
    const address = await loadableAddress(signedAsset('/api/fs/raw', searchParams))
    playOn(video, address, () => retried.delete(video))
  } catch {
    if (video.isConnected) showName(video, source)
  }
}

function isRuntimeFile(source: string): boolean {
  const base = getApiBaseUrl()
  const path = base && source.startsWith(base) ? source.slice(base.length) : source
  return !isExternalSource(path) && path.startsWith('/api/fs/raw?')
}

function showName(video: HTMLVideoElement, source: string): void {
  const name = document.createElement('span')
  name.textContent = video.title || source
  video.replaceWith(name)
}
