import { useEffect, useMemo, useState } from 'react'
import { requestMarkdownImageGrants } from '../../../markdown/images/image-grants'
import { loadRawImage, loadWorkspaceImage } from '../../../markdown/images/workspace-images'
import type { ToolPart } from '../../../runtime/opencode/records'
import { isVSCodeWebView } from '../../../runtime/platform'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'

// A page reaches no server, so the pictures that it names by path are read here and written into it.

/** A `src`, a `poster` or a `url()` of a style sheet, in its three forms of quoting. */
const imagePlace = /(?<=\b(?:src|poster)\s{0,4}=\s{0,4}|\burl\(\s{0,4})(?:"([^"<>\n]+)"|'([^'<>\n]+)'|([^\s"'<>()]+))/gi
const mostSources = 50

export function collectImageSources(html: string): string[] {
  const sources = [...html.matchAll(imagePlace)].map(([, ...forms]) => forms.find(Boolean)!)
  return [...new Set(sources.filter(isLocalImage))].slice(0, mostSources)
}

function isLocalImage(source: string): boolean {
  return !/^(?:(?!file:)[a-z][a-z\d+.-]+:|\/\/)/i.test(source) && /\.(?:png|jpe?g|gif|webp)(?:[?#].*)?$/i.test(source)
}

export function inlineImages(html: string, images: ReadonlyMap<string, string>): string {
  return html.replace(imagePlace, (place: string, ...forms: unknown[]) => {
    const source = forms.slice(0, 3).find(Boolean) as string
    return place.replace(source, () => images.get(source) ?? source)
  })
}

type ImageRequest = { sources: string[]; sessionId: string; messageId: string; directory: string; signal: AbortSignal }

/** As data URLs, by source. What fails to load is missing. */
async function loadHtmlRenderImages(request: ImageRequest): Promise<Map<string, string>> {
  const { sources, directory, signal } = request
  const grants = isVSCodeWebView() ? null : await requestMarkdownImageGrants(request)
  const images = new Map<string, string>()
  await Promise.allSettled(
    sources.map(async (source) => {
      if (!grants) return images.set(source, await loadWorkspaceImage(source, directory, signal))
      const grant = grants.get(source)
      if (grant?.status !== 'ready') return undefined
      const query = { path: grant.path, directory: directory || undefined, outsideFileGrant: grant.outsideFileGrant }
      return images.set(source, await loadRawImage(query, signal))
    }),
  )
  return images
}

/** By part. They hold whole pictures, so only the latest stay. */
const inlinedPages = new Map<string, { html: string; inlined: string }>()
const mostPages = 30

/** Null while its pictures are on their way. */
export function useInlinedHtmlRenderImages({ id, sessionID, messageID }: ToolPart, html: string): string | null {
  const directory = useChatDirectory() ?? ''
  const sources = useMemo(() => collectImageSources(html), [html])
  const [page, setPage] = useState(() => inlinedPages.get(id))
  const ready = sources.length === 0 ? html : page?.html === html ? page.inlined : null

  useEffect(() => {
    if (ready !== null) return undefined
    const abort = new AbortController()
    const { signal } = abort
    const loading = loadHtmlRenderImages({ sources, sessionId: sessionID, messageId: messageID, directory, signal })
    void loading
      .catch(() => new Map<string, string>())
      .then((images) => {
        if (signal.aborted) return
        const loaded = { html, inlined: inlineImages(html, images) }
        if (inlinedPages.set(id, loaded).size > mostPages) inlinedPages.delete(inlinedPages.keys().next().value!)
        setPage(loaded)
      })
    return () => abort.abort()
  }, [ready, sources, html, id, sessionID, messageID, directory])
  return ready
}
