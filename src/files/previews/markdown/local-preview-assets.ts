/*
 * Finds the pictures and links of a rendered document that name files and makes them work. A scan
 * runs at the start and after each observed change: it resolves the references from the document's
 * folder, loads the pictures through a loader that keeps one object URL per path, and writes those
 * URLs into the elements. A mark on each element says what it shows or waits for, so that repeated
 * scans leave it alone. Renewals ask the server whether files have changed, and then clear the
 * marks to have the next scan fill in the new URLs. Leaving the effect closes the loader, which
 * revokes its URLs.
 */
import { useEffect, useEffectEvent } from 'react'
import { decodeAddress } from '../../../lib/decode-address'
import { resolvePath } from '../../../lib/paths'
import { runtimeFetch } from '../../../runtime/request'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { isStillSpace } from '../../../sessions/spaces/session-spaces'
import { onGitRefreshHint } from '../../../sync/events/git-refresh'
import { accessTo } from '../../../kit/files/files-api'
import type { FilePlace } from '../../../kit/files/open-file-to-use'
import { parseFileAddress } from '../../../markdown/links/file-reference'
import { showHeading } from './headings'
import { applyPictureColorScheme, type ColorScheme } from './picture-color-scheme'

/** In bytes. */
const largestImage = 25 * 1024 * 1024
/**
 * In milliseconds. A read that takes longer is aborted and counts as failed.
 */
const loadingTime = 30_000
/**
 * In milliseconds, between two looks at the pictures in sight.
 */
const shortestPause = 2_000

type LocalPreviewAssets = {
  container: HTMLElement | null
  /** The document that the container shows: its references start from its folder. */
  filePath: string
  workspaceRoot: string
  onOpenFile: (path: string, place: FilePlace) => void
  colorScheme: ColorScheme
}

/** Ties a rendered document to the files around it: pictures load from there, and links lead there. */
export function useLocalPreviewAssets({ container, filePath, workspaceRoot, onOpenFile, colorScheme }: LocalPreviewAssets): void {
  // The effect below calls the latest callback without depending on it. A caller that passes a new
  // function with each render would otherwise close the loader and load all pictures again.
  const openFile = useEffectEvent(onOpenFile)
  const applyColorScheme = useEffectEvent((element: HTMLElement) => applyPictureColorScheme(element, colorScheme))

  useEffect(() => {
    if (!container) return
    // Keeps the last slash: "/p/docs/a.md" gives "/p/docs/". A path without a slash gives "/".
    const folder = filePath.slice(0, filePath.lastIndexOf('/') + 1) || '/'
    const images = createImageLoader(workspaceRoot)
    const scan = () => {
      for (const image of container.querySelectorAll<HTMLImageElement>('img[data-file-src]')) void showImage(image, folder, images.load)
      for (const element of container.querySelectorAll<HTMLElement>('[data-file-srcset]')) void showSources(element, folder, images.load)
      // Elsewhere such links lead nowhere, and don't look like links (markdown.css).
      for (const link of container.querySelectorAll('a.external-link'))
        if (leadsIntoWorkspace(link, folder)) link.classList.remove('external-link')
      applyColorScheme(container)
    }
    // The mark is not among these attributes, so setting or removing it starts no scan. Writing
    // `src` or `srcset` does start one, which ends at the marks.
    const changes = new MutationObserver(scan)
    changes.observe(container, { childList: true, subtree: true, attributes: true, attributeFilter: ['src', 'srcset', 'media'] })
    const followLink = (event: MouseEvent) => handleClick(event, container, folder, openFile)
    // In the capture phase, this comes before the click handlers of the elements inside.
    container.addEventListener('click', followLink, { capture: true })
    scan()
    // An agent may have drawn a picture anew, or one that was missing until now, and so may whoever comes back from another program.
    const renew = async (urls?: ReadonlySet<string>) => {
      // A renewal of everything scans even if no file is new: pictures that failed have no mark,
      // and get another try. One of the pictures in sight scans only after a change.
      const isNew = await images.renew(urls)
      if (isNew) for (const element of container.querySelectorAll(`[${assetName}]`)) element.removeAttribute(assetName)
      if (isNew || !urls) scan()
    }
    // Takes no argument on purpose: the focus event would otherwise arrive as `urls`.
    const renewAll = () => void renew()
    const stopHints = onGitRefreshHint(renewAll)
    window.addEventListener('focus', renewAll)
    // Nobody tells of a script that writes over its pictures. A long report has many: only those in sight are asked for.
    const follow = async () => {
      // A round of 100 ms is followed by the shortest pause of 2 s, one of 1.5 s by a pause of 6
      // s.
      const begun = performance.now()
      if (!document.hidden && !isStillSpace(filePath)) await renew(findPicturesInSight(container))
      // The longer a line takes, the longer it rests.
      if (!isLeft) timer = setTimeout(follow, Math.max(shortestPause, 4 * (performance.now() - begun)))
    }
    // Clearing the timer can't stop a round that is waiting for its answer. This keeps such a
    // round from setting the next timer after the effect has ended.
    let isLeft = false
    let timer = setTimeout(follow, shortestPause)
    return () => {
      isLeft = true
      clearTimeout(timer)
      stopHints()
      window.removeEventListener('focus', renewAll)
      changes.disconnect()
      container.removeEventListener('click', followLink, { capture: true })
      images.close()
    }
  }, [container, filePath, workspaceRoot])

  // A change of theme alone adapts the sources here and leaves the loader and its pictures as they
  // are.
  useEffect(() => {
    if (container) applyPictureColorScheme(container, colorScheme)
  }, [container, colorScheme])
}

// ---- references

/** The file that a reference names, or null when it leads to the web, into the document itself, or nowhere. */
export function resolveLocalReference(reference: string, folder: string): string | null {
  const text = reference.trim()
  // Anchors stay in the document, while "//host" and whatever begins with a scheme, such as
  // "https:" or "data:", is not a file beside it.
  if (!text || text.startsWith('#') || text.startsWith('//') || /^[a-z][a-z\d+.-]*:/i.test(text)) return null
  // Cut before decoding, so that an escaped "#" or "?" stays part of the name. "img/a.png?raw=1#x"
  // becomes "img/a.png", and "?query" leaves nothing, which gives null.
  const path = text.replace(/[?#].*$/s, '')
  return path ? resolvePath(folder, decodeAddress(path)) : null
}

// ---- pictures

type LoadImage = (path: string) => Promise<string>

/**
 * `tag` is the server's ETag. It goes back with the next request, so that an unchanged file needs
 * no body.
 */
type LoadedImage = { url: string; tag: string | null }

type ImageLoader = {
  load: LoadImage
  /** Of all pictures, or those with these addresses. Answers whether a file is another one by now. */
  renew(urls?: ReadonlySet<string>): Promise<boolean>
  close(): void
}

function createImageLoader(workspaceRoot: string): ImageLoader {
  const runtime = captureRuntime()
  const closed = new AbortController()
  // By path. Promises rather than results, so that elements asking for the same picture at once
  // share one request.
  const loads = new Map<string, Promise<LoadedImage>>()

  /** The known one is answered while it is the same. */
  async function fetchImage(path: string, known?: LoadedImage): Promise<LoadedImage> {
    const response = await runtimeFetch('/api/fs/raw', {
      query: { path, ...accessTo(path, workspaceRoot) },
      headers: known?.tag ? { 'if-none-match': known.tag } : undefined,
      signal: AbortSignal.any([closed.signal, AbortSignal.timeout(loadingTime)]),
    })
    if (known && response.status === 304) return known
    if (!response.ok) throw new Error(`Image read failed (${response.status})`)
    // A missing length reads as 0 and passes here, which is why the size is checked again once the
    // body is there.
    if (Number(response.headers.get('content-length')) > largestImage) throw new Error('Image too large for preview')
    const image = await response.blob()
    // Whoever writes over a picture empties it first.
    if (known && image.size === 0) return known
    if (image.size > largestImage) throw new Error('Image too large for preview')
    // The answer may come after `close()` or after the runtime has changed. An object URL holds
    // its data until it is revoked, so none is made any more.
    if (closed.signal.aborted || !runtime.isCurrent()) throw new Error('Preview closed')
    return { url: URL.createObjectURL(image), tag: response.headers.get('etag') }
  }

  return {
    load(path) {
      const load = loads.get(path) ?? fetchImage(path)
      loads.set(path, load)
      // What failed may be there the next time.
      load.catch(() => loads.delete(path))
      return load.then(({ url }) => url)
    },
    async renew(urls) {
      const renewals = [...loads].map(async ([path, load]) => {
        // A load that has failed throws here, and counts as unchanged below.
        const known = await load
        if (urls && !urls.has(known.url)) return false
        const next = await fetchImage(path, known)
        // `fetchImage` answers the very same object for an unchanged or emptied file, so identity
        // tells whether there is a new one.
        if (next === known) return false
        // Two looks at once find the same.
        if (loads.get(path) !== load) {
          URL.revokeObjectURL(next.url)
          return true
        }
        // Replaced before the old URL is revoked: whoever calls `load()` from now on gets the new
        // one.
        loads.set(path, Promise.resolve(next))
        URL.revokeObjectURL(known.url)
        return true
      })
      // A failed renewal counts as unchanged. It neither stops the others nor takes away the
      // picture that was known.
      return (await Promise.all(renewals.map((renewal) => renewal.catch(() => false)))).includes(true)
    },
    close() {
      closed.abort()
      // The abort makes pending requests fail, which needs no handling here. Those that have
      // succeeded give their URLs back.
      for (const load of loads.values())
        load.then(
          ({ url }) => URL.revokeObjectURL(url),
          () => {},
        )
    },
  }
}

/** Which files an element shows, or is about to. */
const assetName = 'data-mv-local-asset'

/**
 * Compares only heights, and with the window rather than the container. The addresses are those
 * the browser has chosen, so a picture drawn from a `srcset` is found by its candidate; those of
 * web pictures match no load and are passed over by `renew()`.
 */
function findPicturesInSight(container: HTMLElement): ReadonlySet<string> {
  const shown = [...container.querySelectorAll('img')].filter((image) => {
    const { top, bottom } = image.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  })
  return new Set(shown.map(({ currentSrc }) => currentSrc))
}

async function showImage(image: HTMLImageElement, folder: string, load: LoadImage): Promise<void> {
  const path = resolveLocalReference(image.dataset.fileSrc ?? '', folder)
  // The same mark means that this file is shown already or on its way.
  if (path === null || image.getAttribute(assetName) === path) return
  await replaceSource(image, 'src', path, () => load(path))
}

async function showSources(element: HTMLElement, folder: string, load: LoadImage): Promise<void> {
  // "a.png 1x, b.png 2x" gives two candidates with the descriptors "1x" and "2x". Empty ones, as
  // after a trailing comma, are dropped.
  const candidates = (element.dataset.fileSrcset ?? '').split(',').flatMap((candidate) => {
    const [url, ...descriptor] = candidate.trim().split(/\s+/)
    return url ? [{ url, descriptor: descriptor.join(' '), path: resolveLocalReference(url, folder) }] : []
  })
  const mark = candidates.map(({ url, path }) => path ?? url).join(',')
  // Where no candidate is a local file, the element stays as it is.
  if (candidates.every(({ path }) => path === null) || element.getAttribute(assetName) === mark) return
  await replaceSource(element, 'srcset', mark, async () => {
    // Web addresses are kept beside the loaded ones. If one file fails, the whole set does, and
    // the element keeps its former sources.
    const loaded = await Promise.all(
      candidates.map(async ({ url, descriptor, path }) => `${path === null ? url : await load(path)} ${descriptor}`.trim()),
    )
    return loaded.join(', ')
  })
}

async function replaceSource(element: HTMLElement, name: 'src' | 'srcset', mark: string, load: () => Promise<string>): Promise<void> {
  // Set before the wait, so that scans in the meantime don't start the same load again.
  element.setAttribute(assetName, mark)
  try {
    const source = await load()
    // Another mark by now, or none, means that the element has been given other files or is to be
    // renewed: this result comes too late.
    if (element.getAttribute(assetName) === mark) element.setAttribute(name, source)
  } catch {
    // Without its mark, the element is tried again by the next scan.
    if (element.getAttribute(assetName) === mark) element.removeAttribute(assetName)
  }
}

// ---- links

function leadsIntoWorkspace(link: Element, folder: string): boolean {
  const address = link.getAttribute('href') ?? ''
  // Anchors need their own test, as they resolve to null like web addresses.
  return address.startsWith('#') || resolveLocalReference(address, folder) !== null
}

function handleClick(event: MouseEvent, container: HTMLElement, folder: string, openFile: LocalPreviewAssets['onOpenFile']): void {
  const hasModifier = event.metaKey || event.ctrlKey || event.shiftKey || event.altKey
  // Clicks with a modifier or another button keep what the browser does with them, such as opening
  // a new tab.
  if (event.defaultPrevented || event.button !== 0 || hasModifier || !(event.target instanceof Element)) return
  const link = event.target.closest('a[href]')
  if (!link || !container.contains(link)) return
  const address = link.getAttribute('href') ?? ''
  const path = resolveLocalReference(address, folder)
  // Links that name neither a heading nor a file are left to other handlers.
  if (!address.startsWith('#') && path === null) return
  event.preventDefault()
  event.stopPropagation()
  // The path comes without its query and fragment, so the place within the file is read from the
  // whole address.
  if (path !== null) return openFile(path, parseFileAddress(address) ?? {})
  showHeading(container, address.slice(1))
}
