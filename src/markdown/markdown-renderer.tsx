/*
 * Renders markdown through React while leaving the rendered blocks themselves to a `MarkdownView`.
 * One component serves a part of an answer that may still grow, the other a text handed over as a
 * whole, with optional facts from its head. Both put an empty content element into a container,
 * hang the hooks for diagrams, links, pictures and videos on that container, and pass the text
 * with its settings to `useRenderedMarkdownBlocks`. From there a change reaches the view before
 * the browser paints, and slower work such as colours follows in a later effect.
 */
import { lazy, type RefObject, Suspense, useCallback, useContext, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import type { PartRecord } from '../runtime/opencode/records'
import { RuntimeApisContext } from '../runtime/apis'
import { getChatDirectory, useChatDirectory } from '../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../shell/context-panel/context-surface-views'
import { useUIStore } from '../shell/ui-store'
import type { ExpandedTheme } from '../theme/theme-definition'
import { mergeClassNames } from '../ui/class-names'
import { ensureIconSprite } from '../ui/icons/icon-sprite'
import { useDiagramPreview } from './diagrams/diagram-preview'
import { longestCachedText, type MarkdownDomCacheKey } from './dom-cache'
import { useFileReferenceLinks } from './links/file-reference-links'
import { useMarkdownImages } from './images/image-loader'
import { useMarkdownLinkPolicy } from './links/link-policy'
import { loadedRenderer } from './loaded-renderer'
import './markdown.css'
import './markdown-parts.css'
import { attachMarkdownInteractions } from './markdown-interactions'
import { MarkdownView, type MarkdownViewInput } from './markdown-view'
import type { ShowPopup } from './popup-request'
import { splitFrontmatter } from './parsing/split-frontmatter'
import { markdownSyntaxVariables } from './code/syntax-variables'
import { useMarkdownDecorationContext, useMarkdownTheme } from './use-decoration-context'
import { attachVideoTokenRetry } from './images/video-retry'

/** How large and how quiet a text is: an answer, a thought, the output of a tool. */
export type MarkdownVariant = 'assistant' | 'reasoning' | 'tool'

// ---- a part of an answer, which may still be written

export type MarkdownRendererProps = {
  content: string
  /**
   * Without it the text is keyed by its message, and its elements are not kept for later.
   */
  part?: PartRecord
  messageId: string
  isAnimated?: boolean
  /**
   * Wins over `isAnimated`: the class for appearing needs that one true and this one false.
   */
  skipFadeIn?: boolean
  className?: string
  isStreaming?: boolean
  variant?: MarkdownVariant
  onShowPopup?: ShowPopup
  enableFileReferences?: boolean
}

/** Another part is another text, and begins anew. */
export function MarkdownRenderer(props: MarkdownRendererProps) {
  const { part, messageId } = props
  // A new key makes React unmount the old text, so its view is disposed and can put its elements
  // into the cache. This also happens when a message first comes without a part and gets one
  // later.
  return <RenderedPart key={part ? `markdown-part-${part.id}` : `markdown-message-${messageId}`} {...props} />
}

function RenderedPart({
  content,
  part,
  isAnimated = true,
  skipFadeIn = false,
  className,
  isStreaming = false,
  variant = 'assistant',
  onShowPopup,
  enableFileReferences = true,
}: MarkdownRendererProps) {
  const containerRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  const theme = useMarkdownTheme()
  const apis = useContext(RuntimeApisContext)
  // An empty string stands for no folder, and `usePreviewOpener` then offers no preview.
  const directory = useChatDirectory() ?? ''

  useDiagramPreview({ containerRef, onShowPopup, allowMermaidWheelEvents: false })
  useFileReferenceLinks({
    containerRef,
    effectiveDirectory: directory,
    editor: apis?.editor,
    preferRuntimeEditor: apis?.runtime.isVSCode ?? false,
    enabled: enableFileReferences && !isStreaming,
  })
  useMarkdownLinkPolicy(containerRef, directory)
  useVideoRetry(containerRef)
  // Whether there is an opener goes into the signature of every block. When a browser view comes
  // or goes, the blocks are therefore decorated anew.
  const context = useMarkdownDecorationContext(theme, usePreviewOpener(directory))
  useRenderedMarkdownBlocks(contentRef, {
    text: content,
    partId: part?.id,
    streaming: isStreaming,
    imageMode: 'label',
    rawHtml: 'escape',
    context,
    domCacheKey: useDomCacheKey({ content, part, isStreaming, directory }),
    tableLayoutSettled: !isStreaming,
  })
  useMarkdownImages({
    containerRef,
    enabled: !isStreaming,
    sessionId: part?.sessionID,
    messageId: part?.messageID,
    directory,
    onShowPopup,
  })

  return (
    <div ref={containerRef} className={mergeClassNames('w-full wrap-break-word', isAnimated && !skipFadeIn && 'mv-md-appear', className)}>
      <MarkdownBlocks contentRef={contentRef} theme={theme} variant={variant} />
    </div>
  )
}

/** Only what is finished and will be seen again, in this language and for this folder. */
function useDomCacheKey({
  content,
  part,
  isStreaming,
  directory,
}: Pick<MarkdownRendererProps, 'content' | 'part'> & { isStreaming: boolean; directory: string }): MarkdownDomCacheKey | null {
  const { locale } = useI18n()
  // Other kinds of parts never count as finished here, nor does a text or thought without an end
  // time.
  const isFinished = (part?.type === 'text' || part?.type === 'reasoning') && part.time?.end !== undefined
  const canBeKept = !isStreaming && isFinished && content !== '' && content.length <= longestCachedText
  const { sessionID, messageID, id } = part ?? {}
  // The same object has to come back while nothing changed. A new key on each render would make a
  // new input below, and the view would be shown and followed again for nothing.
  return useMemo(() => {
    if (!canBeKept || !sessionID || !messageID || !id) return null
    // The length tells versions of one part apart: grown from 120 to 150 characters, it gets
    // another key and does not find its old elements. `\0` keeps neighbouring fields from running
    // together, as "a" + "bc" and "ab" + "c" would.
    return { scope: `markdown\0${sessionID}`, id: [messageID, id, content.length].join('\0'), locale, directory }
  }, [canBeKept, sessionID, messageID, id, content.length, locale, directory])
}

/** Phones have no browser of ours beside the text. */
function usePreviewOpener(directory: string): ((url: string) => void) | undefined {
  const isMobile = useUIStore((state) => state.isMobile)
  const hasBrowser = useContextSurfaceViews(({ surfaces }) => surfaces.browser !== undefined)
  // The chat's folder is asked for at the time of the click, and the one from rendering is the
  // fallback. Reading the store with `getState` subscribes to nothing.
  const open = useCallback(
    (url: string) => useUIStore.getState().openContextPreview(getChatDirectory() ?? directory, url, directory),
    [directory],
  )
  return directory && hasBrowser && !isMobile ? open : undefined
}

// ---- a text that is there as a whole

export type SimpleMarkdownRendererProps = {
  content: string
  className?: string
  variant?: MarkdownVariant
  /** Takes the facts off the head of a file: `properties` lists them, anything else hides them. */
  frontmatter?: 'properties' | 'hidden'
  onShowPopup?: ShowPopup
  allowMermaidWheelEvents?: boolean
  enableFileReferences?: boolean
  /** HTML in the text takes effect, as far as that is safe. */
  allowRawHtml?: boolean
  /** Somebody's message: marks within words are no markdown. */
  isTyped?: boolean
  /** More of the text is about to come. */
  isGrowing?: boolean
}

/**
 * Fetched when facts are first listed; hiding them does not need it.
 */
const FrontmatterProperties = lazy(async () => ({ default: (await import('./parsing/frontmatter')).FrontmatterProperties }))

export function SimpleMarkdownRenderer({
  content,
  className,
  variant = 'assistant',
  frontmatter,
  onShowPopup,
  allowMermaidWheelEvents = false,
  enableFileReferences = true,
  allowRawHtml = false,
  isTyped = false,
  isGrowing = false,
}: SimpleMarkdownRendererProps) {
  const containerRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  const theme = useMarkdownTheme()
  const apis = useContext(RuntimeApisContext)
  const directory = useChatDirectory() ?? ''
  // Unless `frontmatter` is given, the head stays in the text and is rendered like the rest.
  const { frontmatter: facts, body } = useMemo(
    () => (frontmatter ? splitFrontmatter(content) : { frontmatter: null, body: content }),
    [content, frontmatter],
  )

  useDiagramPreview({ containerRef, onShowPopup, allowMermaidWheelEvents })
  useFileReferenceLinks({
    containerRef,
    effectiveDirectory: directory,
    editor: apis?.editor,
    preferRuntimeEditor: apis?.runtime.isVSCode ?? false,
    enabled: enableFileReferences,
  })
  useMarkdownLinkPolicy(containerRef, directory)
  useVideoRetry(containerRef)
  // `allowRawHtml` goes before `isTyped`: with both set, the mode is "sanitize". The elements are
  // not cached here, so a text shown again is rendered again.
  useRenderedMarkdownBlocks(contentRef, {
    text: body,
    streaming: isGrowing,
    // Whoever shows a document of the project also loads its pictures.
    imageMode: allowRawHtml ? 'local' : 'label',
    rawHtml: allowRawHtml ? 'sanitize' : isTyped ? 'typed' : 'escape',
    context: useMarkdownDecorationContext(theme),
    domCacheKey: null,
    tableLayoutSettled: !isGrowing,
  })
  // The counterpart of the image mode above: on for "label", off for "local". There is no part,
  // hence no session or message to name.
  useMarkdownImages({ containerRef, enabled: !allowRawHtml, sessionId: undefined, messageId: undefined, directory, onShowPopup })

  return (
    <div ref={containerRef} className={mergeClassNames('w-full wrap-break-word', className)}>
      {frontmatter === 'properties' && facts !== null && (
        <Suspense>
          <FrontmatterProperties text={facts} />
        </Suspense>
      )}
      <MarkdownBlocks contentRef={contentRef} theme={theme} variant={variant} allowsHtml={allowRawHtml} isTyped={isTyped} />
    </div>
  )
}

// Runs as soon as this module is loaded. A `MarkdownContent` mounted after that renders directly,
// without Suspense or a fallback.
loadedRenderer.current = SimpleMarkdownRenderer

// ---- what both share

/** The blocks in it are none of React's business: MarkdownView keeps them. */
function MarkdownBlocks({
  contentRef,
  theme,
  variant,
  allowsHtml = false,
  isTyped = false,
}: {
  contentRef: RefObject<HTMLDivElement | null>
  theme: ExpandedTheme
  variant: MarkdownVariant
  allowsHtml?: boolean
  isTyped?: boolean
}) {
  const variables = useMemo(() => markdownSyntaxVariables(theme), [theme])
  // React leaves out an attribute that is undefined but writes an empty one, so the two flags can
  // be told by whether the attribute is there.
  return (
    <div
      ref={contentRef}
      data-markdown-content=""
      data-markdown-html={allowsHtml ? '' : undefined}
      data-markdown-typed={isTyped ? '' : undefined}
      data-variant={variant}
      className="markdown-content"
      style={variables}
    />
  )
}

/** Keeps the blocks of a text in the element. */
function useRenderedMarkdownBlocks(contentRef: RefObject<HTMLElement | null>, input: MarkdownViewInput): void {
  // Callers pass a new object on every render, so its fields are compared one by one. The view
  // tells inputs apart by identity, and the effects below depend on it too. A field added to
  // `MarkdownViewInput` must be named here, in the object and in the dependencies, or the view
  // never gets it.
  const { text, partId, streaming, imageMode, rawHtml, context, domCacheKey, tableLayoutSettled } = input
  const current = useMemo<MarkdownViewInput>(
    () => ({ text, partId, streaming, imageMode, rawHtml, context, domCacheKey, tableLayoutSettled }),
    [text, partId, streaming, imageMode, rawHtml, context, domCacheKey, tableLayoutSettled],
  )
  const view = useRef<MarkdownView | null>(null)

  // Must stay the first of these effects. React runs them in the order they are written, so on
  // mounting the view exists by the time `show` is called.
  useLayoutEffect(() => {
    if (!contentRef.current) return undefined
    ensureIconSprite()
    const created = new MarkdownView(contentRef.current)
    view.current = created
    return () => {
      view.current = null
      created.dispose()
    }
  }, [contentRef])
  // `show` sets the input that `follow` then reads, so it has to come first. As a layout effect it
  // fills an empty place before the paint.
  useLayoutEffect(() => view.current?.show(current), [current])
  useEffect(() => view.current?.follow(), [current])
  // The listeners hold on to the context they were given. When it changes, the old ones are
  // removed before new ones are attached, so no press is handled with outdated labels.
  useEffect(() => (contentRef.current ? attachMarkdownInteractions(contentRef.current, context) : undefined), [contentRef, context])
}

function useVideoRetry(containerRef: RefObject<HTMLElement | null>): void {
  useEffect(() => (containerRef.current ? attachVideoTokenRetry(containerRef.current) : undefined), [containerRef])
}
