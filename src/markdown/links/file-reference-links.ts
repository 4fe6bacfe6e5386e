/*
 * Finds file paths in inline code, link addresses and code blocks, checks that the files exist,
 * and marks the elements as links that open them. A mutation observer asks for a pass after
 * changes; the pass collects references, waits for the lookups and then decorates what still says
 * the same. Clicks and keys are handled on the container, which reads the path from an attribute
 * and the line, column or heading from the element again. Cleanup aborts the listeners and takes
 * all marks away.
 */
import { type RefObject, useEffect } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { resolvePath } from '../../lib/paths'
import type { RuntimeApis } from '../../runtime/apis'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { checkFileReferenceExists, findFileByName } from './file-lookups'
import { type FileReference, findPathsInCode, parseFileAddress, parseFileReference } from './file-reference'
import { type CodeToken, unwrapCodeTokens, wrapCodeTokenReferences, wrappedName } from '../code/wrap-code-tokens'

type FileLinksOptions = {
  directory: string
  editor: RuntimeApis['editor']
  /** The host has an editor of its own, and the person expects the file there. */
  preferRuntimeEditor: boolean
}

const linkName = 'data-morvalen-file-link'
const pathName = 'data-morvalen-file-path'

/**
 * Shared by both kinds in one pass: 120 references in inline code and links leave 30 for code
 * blocks.
 */
const mostReferences = 150
const debounce = 150

/** Turns the file paths in an answer into links that open the file, those of files that exist, where something can show one. */
export function useFileReferenceLinks({
  containerRef,
  effectiveDirectory,
  editor,
  preferRuntimeEditor,
  enabled,
}: {
  containerRef: RefObject<HTMLElement | null>
  effectiveDirectory: string
  editor: RuntimeApis['editor']
  preferRuntimeEditor: boolean
  enabled: boolean
}): void {
  // Without a file surface or a preferred editor a link would open nothing, so no text is marked.
  const canOpen = useContextSurfaceViews(({ surfaces }) => surfaces.file !== undefined) || (preferRuntimeEditor && editor !== undefined)
  useEffect(() => {
    const container = containerRef.current
    if (!container || !enabled || !canOpen || !effectiveDirectory) return undefined
    // The returned cleanup runs before the effect does again, so a new directory or editor starts
    // with unmarked text.
    return attachFileReferenceLinks(container, { directory: effectiveDirectory, editor, preferRuntimeEditor })
  }, [containerRef, effectiveDirectory, editor, preferRuntimeEditor, enabled, canOpen])
}

function attachFileReferenceLinks(container: HTMLElement, options: FileLinksOptions): () => void {
  const { directory } = options
  const controller = new AbortController()
  const { signal } = controller
  let timer = 0
  let frame = 0

  // Each call restarts the 150 ms, so text that keeps growing is read once it pauses. The pass
  // then waits for a frame, and a frame still pending is replaced.
  function requestPass(): void {
    window.clearTimeout(timer)
    timer = window.setTimeout(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => void pass())
    }, debounce)
  }

  const changes = new MutationObserver(requestPass)

  /** What is changed here needs no new pass; what others changed just before does. */
  function change(apply: () => void): void {
    // Records not yet delivered belong to others. They have to be turned into a request here,
    // because the second takeRecords would drop them along with our own.
    if (changes.takeRecords().length > 0) requestPass()
    apply()
    changes.takeRecords()
  }

  async function pass(): Promise<void> {
    const candidates = findCandidates(container).flatMap((element) => {
      const reference = readReference(element, directory)
      return reference ? [{ element, reference }] : []
    })
    // Candidates after the first 150 are not looked up. They have no target below, so a mark from
    // an earlier pass is removed.
    const verified = candidates.slice(0, mostReferences)
    const blocks = findCodeBlocks(container, mostReferences - verified.length)
    const [targets, tokens] = await Promise.all([
      Promise.all(verified.map(({ reference }) => findTarget(reference, directory))),
      Promise.all(blocks.map((block) => findTokens(block, directory))),
    ])
    // Cleanup may have run during the lookups, and marks set now would stay behind.
    if (signal.aborted) return
    change(() => {
      candidates.forEach(({ element, reference }, index) => {
        // The text may have changed or left the container during the wait; a target found for the
        // old path must not be put on the new one.
        const isSame = readReference(element, directory)?.resolvedPath === reference.resolvedPath
        if (!container.contains(element) || !isSame) return
        const target = targets[index]
        if (target) decorate(element, target)
        else undecorate(element)
      })
      blocks.forEach(({ code }, index) => {
        // Another pass may have wrapped this block in the meantime.
        if (container.contains(code) && !code.hasAttribute(wrappedName)) wrapCodeTokenReferences(code, tokens[index] ?? [])
      })
    })
  }

  function handleActivation(event: Event): void {
    const link = event.target instanceof Element ? event.target.closest(`[${linkName}="true"]`) : null
    if (!link || !container.contains(link)) return
    openFile(link, options)
    // Stopped in the capture phase, the event does not reach listeners further in, nor those for
    // bubbling on the container itself.
    event.preventDefault()
    event.stopPropagation()
  }

  changes.observe(container, { childList: true, subtree: true })
  // Before the rules for links, which know only addresses.
  container.addEventListener('click', handleActivation, { capture: true, signal })
  // The right button also fires auxclick, and has to keep its menu.
  container.addEventListener('auxclick', (event) => event.button === 1 && handleActivation(event), { capture: true, signal })
  container.addEventListener(
    'keydown',
    (event) => {
      // Keys count only on the focused link itself, while a click may land on an element inside
      // it.
      const isLink = event.target instanceof Element && event.target.getAttribute(linkName) === 'true'
      if (isLink && (event.key === 'Enter' || event.key === ' ')) handleActivation(event)
    },
    { signal },
  )
  requestPass()

  return () => {
    controller.abort()
    window.clearTimeout(timer)
    cancelAnimationFrame(frame)
    changes.disconnect()
    // Found by the mark instead of a kept list, so links from every earlier pass are included.
    container.querySelectorAll<HTMLElement>(`[${linkName}]`).forEach(undecorate)
    unwrapCodeTokens(container)
  }
}

// ---- what may be a file

function findCandidates(container: Element): HTMLElement[] {
  const elements = container.querySelectorAll<HTMLElement>('[data-markdown="inline-code"], a[href]')
  // Code inside a link is left out: the link around it is the candidate, and its address decides.
  return [...elements].filter((element) => element.localName === 'a' || !element.closest('a'))
}

type ResolvedReference = FileReference & { resolvedPath: string }

function readReference(element: Element, directory: string): ResolvedReference | null {
  // An address is decoded and may carry a heading; plain text has quotes removed and must look
  // like a file.
  const address = element.getAttribute('href')
  return resolveReference(address === null ? parseFileReference(element.textContent) : parseFileAddress(address), directory)
}

function resolveReference(reference: FileReference | null, directory: string): ResolvedReference | null {
  return reference && { ...reference, resolvedPath: resolvePath(directory, reference.path) }
}

/** The file that is meant: the one at this path, or else the only one of this name. */
async function findTarget({ path, resolvedPath }: ResolvedReference, directory: string): Promise<string | null> {
  if (await checkFileReferenceExists(resolvedPath, directory)) return resolvedPath
  // Only a bare name is searched for: "app.ts" may be found in some folder, but "src/app.ts" names
  // its folder and has no other match.
  return /[\\/]/.test(path) ? null : findFileByName(path, directory)
}

type CodeBlock = { code: Element; paths: ReturnType<typeof findPathsInCode> }

function findCodeBlocks(container: Element, mostPaths: number): CodeBlock[] {
  let left = mostPaths
  return [...container.querySelectorAll(`pre > code[data-md-code-lines]:not([${wrappedName}])`)].map((code) => {
    const paths = findPathsInCode(code.textContent ?? '').slice(0, left)
    // Blocks are served in document order. With 30 left and 20 paths in the first, the second gets
    // at most 10.
    left -= paths.length
    return { code, paths }
  })
}

async function findTokens({ paths }: CodeBlock, directory: string): Promise<CodeToken[]> {
  const tokens = await Promise.all(
    paths.map(async (path) => {
      const reference = resolveReference(parseFileReference(path.raw), directory)
      const target = reference && (await findTarget(reference, directory))
      // Start and end go along with the token, which tell where in the code's text it stands.
      return target ? { ...path, decorate: (element: HTMLElement) => decorate(element, target) } : null
    }),
  )
  return tokens.filter((token) => token !== null)
}

// ---- how it shows

function decorate(element: HTMLElement, path: string): void {
  const attributes = { [linkName]: 'true', [pathName]: path, title: translateNow('chat.toolPart.openFile') }
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  // A link can already take focus and has its role; code needs both to be reached by keyboard.
  if (element.localName === 'a') return
  element.setAttribute('role', 'button')
  element.tabIndex = 0
}

function undecorate(element: HTMLElement): void {
  // Elements that were never marked keep a title or role of their own.
  if (!element.hasAttribute(linkName)) return
  for (const name of [linkName, pathName, 'title', 'role', 'tabindex']) element.removeAttribute(name)
}

function openFile(link: Element, { directory, editor, preferRuntimeEditor }: FileLinksOptions): void {
  const path = link.getAttribute(pathName) ?? ''
  // The place is not stored at marking but read from the address or text at the moment of opening.
  const { line, column, heading } = readReference(link, directory) ?? {}
  const { openContextFile, openContextFileAtLine } = useUIStore.getState()
  // The chat may stand beside that of another folder, whose panels are on screen.
  const panelDirectory = getChatDirectory() ?? directory
  if (preferRuntimeEditor && editor) void editor.openFile(path, atLeastOne(line), atLeastOne(column))
  else if (line) openContextFileAtLine(panelDirectory, path, line, column ?? 1)
  else openContextFile(panelDirectory, path, { heading })
}

/**
 * 0 becomes 1 and 12.7 becomes 12; a missing or infinite value stays undefined, which leaves the
 * place open.
 */
function atLeastOne(value: number | undefined): number | undefined {
  return value === undefined || !Number.isFinite(value) ? undefined : Math.max(1, Math.trunc(value))
}
