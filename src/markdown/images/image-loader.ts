/*
 * Scans a container for labels that carry a local source, and swaps the content of each for an
 * image button or a video. Sources pass through resolveSource, which chooses between the data
 * itself, the editor's bridge and a server address built from one shared grant request. Changes in
 * the container and a returning server lead back to scan, which skips what is loaded, on its way
 * or failed. A click resolves the addresses of all previews again and hands them to the popup as a
 * gallery. One abort signal ends listeners and requests, and late work checks it before touching
 * the page.
 */
import { type RefObject, useEffect, useRef } from 'react'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { loadableAddress } from '../../runtime/loadable-address'
import { isVSCodeWebView } from '../../runtime/platform'
import { signedAsset } from '../../runtime/signed-asset'
import { ensureRealtimeAuthToken } from '../../runtime/url-token'
import { onServerBack } from '../../sync/events/server-back'
import { type MarkdownImageGrants, requestMarkdownImageGrants } from './image-grants'
import { layoutMarkdownImageRow } from './image-row'
import { isImageData, isLocalSource, isVideoFile } from './media-sources'
import { playOn } from './play-on'
import type { ShowPopup } from '../popup-request'
import { loadWorkspaceImage, validateImageDataUrl } from './workspace-images'

export type ImageLoaderOptions = {
  container: HTMLElement
  /** Of the message that names the files. Elsewhere only the pictures show that the text carries in itself. */
  sessionId: string | undefined
  messageId: string | undefined
  directory: string
  apiBaseUrl: string
  /** In the editor's web view no element can load from the server: the application reads the files. */
  useWorkspaceFsBridge: boolean
  onShowPopup?: ShowPopup
}

const sourceName = 'data-morvalen-markdown-image-source'
const previewName = 'data-morvalen-markdown-image-preview'
/** On videos made here. They handle their own errors. */
export const loadedVideoName = 'data-morvalen-markdown-video'
/** On the label of a video, which is no longer a word in the text. */
const videoPlaceClass = 'mv-md-video'

const mostSources = 200

/** What a click on an image shows: its file is asked for again, because the address of before may have run out. */
type Preview = { filename: string; resolveUrl(): Promise<string> }
/**
 * Outlives a single loader, so a button that returns to the page with its text still has its
 * filename. Weak keys let removed buttons go.
 */
const previews = new WeakMap<Element, Preview>()

/** Shows the local images of a text in place of their names, as soon as they come near the screen. */
function attachMarkdownImageLoader(options: ImageLoaderOptions): () => void {
  const { container, sessionId, messageId, directory, apiBaseUrl, useWorkspaceFsBridge, onShowPopup } = options
  const abort = new AbortController()
  const { signal } = abort
  // Labels that wait for the observer or are being loaded. Without it each scan would start them
  // again.
  const loading = new Set<Element>()
  /** Since the server was last away. */
  let failed = new Set<string>()
  const retriedVideos = new WeakSet<Element>()
  const classesBeforeVideo = new WeakMap<Element, string>()
  // Holds the promise, not the result, so labels that load at the same time wait for the same
  // request.
  let batch: { key: string; grants: Promise<MarkdownImageGrants> } | null = null
  let frame = 0

  // ---- where an image lies

  async function resolveSource(source: string, force = false): Promise<string> {
    if (isImageData(source)) {
      await validateImageDataUrl(source.trim())
      return source
    }
    // Comes before the grants, so the bridge works without a session or message.
    if (useWorkspaceFsBridge) return loadWorkspaceImage(source, directory, signal)
    const grant = (await askForGrants(force)).get(source)
    if (grant?.status !== 'ready') throw new Error('Image is not available')
    await ensureRealtimeAuthToken(apiBaseUrl)
    const { path, outsideFileGrant, content } = grant
    return loadableAddress(signedAsset('/api/fs/raw', { path, directory: directory || undefined, outsideFileGrant, content }))
  }

  /** One request for all images of the text. */
  async function askForGrants(force: boolean): Promise<MarkdownImageGrants> {
    if (!sessionId || !messageId) return new Map()
    const sources = [...new Set(findLabels().map(sourceOf))].filter((source) => source && !isImageData(source)).slice(0, mostSources)
    const key = sources.join('\0')
    // A text that gains an image has another key and asks anew. Force passes over this batch only:
    // requestMarkdownImageGrants still answers from its own memory while the grants there hold.
    if (force || batch?.key !== key) {
      batch = { key, grants: requestMarkdownImageGrants({ sources, directory, sessionId, messageId, signal }) }
    }
    return batch.grants
  }

  // ---- loading

  async function load(label: HTMLElement): Promise<void> {
    const source = sourceOf(label)
    // Asked after each wait, because the label may have left the page or been given another source
    // meanwhile.
    const isWanted = () => !signal.aborted && label.isConnected && sourceOf(label) === source
    // The set as it was at the start. When the server returns, failed becomes a new set, so a load
    // begun during the outage marks its failure in the old one and the source stays free for
    // another try.
    const failedBeside = failed
    try {
      const filename = filenameOf(label)
      if (isVideoFile(source)) {
        if (useWorkspaceFsBridge) throw new Error('Video is not available')
        const url = await resolveSource(source)
        if (isWanted()) showVideo(label, url, filename)
        return
      }
      // The image is decoded before the name goes, so its natural size is known to the row layout.
      const image = await loadImage(await resolveSource(source), filename)
      if (!isWanted()) return
      const button = createPreviewButton(image, filename)
      previews.set(button, { filename, resolveUrl: () => resolveSource(source, true) })
      label.replaceChildren(button)
      // Repeated after each image, since the row forms only once the last image of the paragraph
      // is there.
      if (label.parentElement) layoutMarkdownImageRow(label.parentElement)
    } catch {
      failedBeside.add(source)
    } finally {
      // From here the button, the video or the failed source keeps scan from loading it again. A
      // label whose source changed has none of these and starts afresh.
      loading.delete(label)
      // That failure was the outage's, which is over.
      if (failed !== failedBeside) scanSoon()
    }
  }

  function showVideo(label: HTMLElement, url: string, filename: string): void {
    const video = document.createElement('video')
    video.setAttribute(loadedVideoName, 'true')
    Object.assign(video, { src: url, controls: true, preload: 'metadata', title: filename })
    classesBeforeVideo.set(label, label.className)
    label.className = videoPlaceClass
    label.replaceChildren(video)
  }

  /** The address of a video may have run out; one new one is tried before the name comes back. */
  async function handleVideoError({ target }: Event): Promise<void> {
    if (!(target instanceof HTMLVideoElement) || !target.hasAttribute(loadedVideoName)) return
    const label = target.closest<HTMLElement>(`[${sourceName}]`)
    if (!label || !container.contains(label)) return
    const source = sourceOf(label)
    const isWanted = () => !signal.aborted && target.isConnected
    const showName = () => {
      // Must come before the label's text changes: that change triggers a scan, which would
      // otherwise load the video again.
      failed.add(source)
      label.className = classesBeforeVideo.get(label) ?? ''
      label.textContent = target.title || source
    }
    // A second error before the film has got five seconds further brings the name back. Once it
    // has, playOn clears the mark and a later expiry gets its own retry.
    if (retriedVideos.has(target)) return showName()
    retriedVideos.add(target)
    try {
      const url = await resolveSource(source, true)
      if (!isWanted()) return
      playOn(target, url, () => retriedVideos.delete(target), signal)
    } catch {
      if (isWanted()) showName()
    }
  }

  // ---- finding images

  const visibility =
    typeof IntersectionObserver === 'undefined'
      ? null
      : new IntersectionObserver(
          (entries) => {
            for (const { isIntersecting, target } of entries) {
              if (!isIntersecting) continue
              // One sighting is enough; otherwise scrolling back and forth would load the label
              // repeatedly.
              visibility?.unobserve(target)
              void load(target as HTMLElement)
            }
          },
          { rootMargin: '200px' },
        )

  function findLabels(): HTMLElement[] {
    return [...container.querySelectorAll<HTMLElement>(`[${sourceName}]`)]
  }

  function scan(): void {
    // Cleared first, so that changes from now on can book another frame.
    frame = 0
    const seen = new Set<string>()
    for (const label of findLabels()) {
      const source = sourceOf(label)
      seen.add(source)
      // Counts different sources: a picture shown ten times counts once, and the 201st source ends
      // the scan.
      if (seen.size > mostSources) return
      if (label.querySelector(`[${loadedVideoName}]`)) continue
      const button = label.querySelector(`[${previewName}]`)
      if (button) adoptPreview(label, button, source)
      else if (isLocalSource(source) && !failed.has(source) && !loading.has(label) && !label.closest('a')) {
        loading.add(label)
        if (visibility) visibility.observe(label)
        else void load(label)
      }
    }
  }

  /** An image that came back into the page with its text. */
  function adoptPreview(label: HTMLElement, button: Element, source: string): void {
    const filename = previews.get(button)?.filename ?? button.getAttribute('aria-label') ?? 'image'
    // Replaces the resolver of an earlier loader, whose signal may be aborted and whose message
    // may be another.
    previews.set(button, { filename, resolveUrl: () => resolveSource(source, true) })
    if (label.parentElement) layoutMarkdownImageRow(label.parentElement)
  }

  // ---- looking at them

  async function showPreview(clicked: Element): Promise<void> {
    const entries = [...container.querySelectorAll(`[${previewName}]`)].flatMap((button) => {
      const preview = previews.get(button)
      return preview ? [{ button, preview }] : []
    })
    if (!entries.some(({ button }) => button === clicked)) return
    const resolved = await Promise.all(
      entries.map(async ({ button, preview: { filename, resolveUrl } }) => {
        // An image that can't be resolved drops out of the gallery without failing the others.
        const url = await resolveUrl().catch(() => null)
        return url === null ? null : { button, url, filename }
      }),
    )
    const shown = resolved.filter((entry) => entry !== null)
    // Looked up after the failures are gone: of three images with the first one lost, a click on
    // the third gives index 1.
    const index = shown.findIndex(({ button }) => button === clicked)
    const image = shown[index]
    if (!image || signal.aborted) return
    const { url, filename } = image
    const gallery = shown.map((entry) => ({ url: entry.url, filename: entry.filename }))
    const metadata = { tool: 'markdown-image-preview', filename } as const
    onShowPopup?.({ open: true, title: filename, content: '', metadata, image: { url, filename, gallery, index } })
  }

  function handleClick(event: MouseEvent): void {
    const button = event.target instanceof Element ? event.target.closest(`[${previewName}]`) : null
    if (!button || !container.contains(button)) return
    event.preventDefault()
    void showPreview(button)
  }

  function scanSoon(): void {
    // However many changes come before the next frame, they share one scan.
    if (!signal.aborted) frame ||= requestAnimationFrame(scan)
  }

  const changes = new MutationObserver(scanSoon)
  changes.observe(container, { childList: true, subtree: true })
  container.addEventListener('click', handleClick, { signal })
  // Error events of media elements don't bubble, so only the capture phase brings them to the
  // container.
  container.addEventListener('error', (event) => void handleVideoError(event), { capture: true, signal })
  const stopWaiting = onServerBack(() => {
    // A new set instead of an emptied one, because running loads compare the two to learn that the
    // outage is over.
    failed = new Set()
    batch = null
    scanSoon()
  })
  // The observer reports later changes only, so the labels already there need this first pass.
  scan()

  return () => {
    // Aborting first keeps loads that end from now on from booking another scan.
    abort.abort()
    stopWaiting()
    cancelAnimationFrame(frame)
    changes.disconnect()
    visibility?.disconnect()
  }
}

function sourceOf(label: Element): string {
  return label.getAttribute(sourceName) ?? ''
}

function filenameOf(label: HTMLElement): string {
  // The text is the name only until an image or video replaces it, so load reads it beforehand.
  return label.title || label.textContent?.trim() || 'image'
}

async function loadImage(url: string, filename: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.alt = filename
  image.decoding = 'async'
  image.src = url
  await image.decode()
  return image
}

function createPreviewButton(image: HTMLImageElement, filename: string): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.setAttribute(previewName, 'true')
  button.setAttribute('aria-label', filename)
  button.append(image)
  return button
}

type MarkdownImagesOptions = Pick<ImageLoaderOptions, 'sessionId' | 'messageId' | 'directory' | 'onShowPopup'> & {
  containerRef: RefObject<HTMLElement | null>
  enabled: boolean
}

export function useMarkdownImages(options: MarkdownImagesOptions): void {
  const { containerRef, enabled, sessionId, messageId, directory, onShowPopup } = options
  // The newest callback is read through the ref, so a parent that passes a new function on each
  // render doesn't tear down the loader and start it again.
  const showPopup = useRef(onShowPopup)
  useEffect(() => {
    showPopup.current = onShowPopup
  }, [onShowPopup])

  useEffect(() => {
    const container = containerRef.current
    if (!container || !enabled) return undefined
    return attachMarkdownImageLoader({
      container,
      sessionId,
      messageId,
      directory,
      apiBaseUrl: getApiBaseUrl(),
      useWorkspaceFsBridge: isVSCodeWebView(),
      onShowPopup: (request) => showPopup.current?.(request),
    })
  }, [containerRef, enabled, sessionId, messageId, directory])
}
