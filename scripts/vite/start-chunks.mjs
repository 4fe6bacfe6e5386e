import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { normalizePath } from 'vite'

// Left to itself the bundler cuts the first screen into a hundred files, one for each set of views that share a module. Here
// the start comes in a few, by the stage at which it is run. A module belongs to the first stage that imports it.
// Browsers parse files side by side, so none should be much larger than React's.
// Whoever imports one module of a stage runs all of them: the page must import none of a later stage before its time.

const stages = [
  { name: 'page', roots: ['entries/main.tsx'], hasLibraries: true },
  { name: 'stores', roots: ['entries/begin.ts'] },
  { name: 'frame', roots: ['entries/application.tsx'], hasLibraries: true },
  {
    name: 'views',
    roots: [
      'sidebar/session-sidebar.tsx',
      'sidebar/follow-worktrees.ts',
      'sidebar/header/main-header.tsx',
      'chat/transcript/session-chat-pane.tsx',
    ],
  },
  // Whatever is fetched later needs it.
  { name: 'texts', roots: ['ui/other-texts-and-icons.ts'], isLater: true },
  // Wanted first of all that comes after the first picture.
  {
    name: 'editor',
    roots: ['kit/editor/composer-editor.tsx', 'kit/editor/suggestions/suggestions.tsx', 'kit/editor/typing-aid.ts'],
    hasLibraries: true,
    isLater: true,
  },
  // Every window fetches these small views as soon as it has started (src/ui/late-module.ts): a hundred files would cost more than they hold.
  {
    name: 'late',
    roots: [],
    fetched: /\blate(?:View|Module)\(\s*\(\) =>\s*import\('([^']+)'\)(?!(?:(?!\n\S|late(?:View|Module)\()[^])*isOnDemand)/g,
    hasLibraries: true,
    isLater: true,
  },
  // Fetched at once only by a window that begins with a session.
  { name: 'markdown', roots: ['markdown/markdown-renderer.tsx'], hasLibraries: true, isLater: true },
  {
    name: 'session',
    roots: ['chat/transcript/view/session-transcript.tsx', 'chat/composer/floating-panels.tsx', 'chat/strips/hint-strips.tsx'],
    isLater: true,
  },
  // What waits in every window for its moment (src/shell/window-parts.ts).
  {
    name: 'parts',
    roots: [],
    fetched: /\bregister(?:WindowDialog|BackgroundWork)\(\s*(?:'\w+',\s*)?\(\) =>\s*import\('([^']+)'\)/g,
    isLater: true,
  },
]

export const idOf = (root) => normalizePath(fileURLToPath(new URL(`../../src/${root}`, import.meta.url)))
export const firstScreenRoots = stages.filter(({ isLater }) => !isLater).flatMap((stage) => stage.roots.map(idOf))
/** With each style sheet that arrives, the browser looks at every element anew. All of ours together are small. */
const isOwnStyleSheet = (id) => id.startsWith(idOf('')) && id.endsWith('.css')
const chunkNamesOf = ({ name }) => [name, `${name}-libraries`]

/**
 * These stay files of their own. React makes errors while it loads, and for their stack traces a browser with its tools open
 * reads the importing file once more: that one had better be small. The list of popups goes with what it lists: beside views that
 * draw with them it would be made first, and stay empty.
 */
const ownFiles = ['entries/main.tsx', 'entries/application.tsx', 'ui/popups/library.ts'].map(idOf)

/** The bundler's `codeSplitting`. Big libraries change seldom, so they have files of their own that browsers keep. */
export function startChunks() {
  let stageById = null
  const name = (id, graph) => {
    stageById ??= assignStages(graph)
    const stage = isOwnStyleSheet(id) ? stages.find(({ name }) => name === 'frame') : stageById.get(id)
    if (!stage || ownFiles.includes(id)) return null
    return chunkNamesOf(stage)[stage.hasLibraries && id.includes('/node_modules/') ? 1 : 0]
  }
  return { includeDependenciesRecursively: false, groups: [{ name, debugName: 'start' }] }
}

function assignStages(graph) {
  const stageById = new Map()
  for (const stage of stages) {
    const ids = new Set([...stage.roots.map(idOf), ...(stage.fetched ? findFetched(stage.fetched, [...stageById.keys()], graph) : [])])
    // Grows while it is walked.
    for (const id of ids) {
      // Its files each offer many parts, of which the start has few: the bundler knows which.
      if (stageById.has(id) || id.includes('/node_modules/@base-ui/')) continue
      const module = graph.getModuleInfo(id)
      if (!module) throw new Error(`${id} is named in scripts/vite/start-chunks.mjs, but is not part of the application.`)
      stageById.set(id, stage)
      for (const imported of module.importedIds) ids.add(imported)
    }
  }
  return stageById
}

/** What these modules fetch by themselves once the start is over: the pattern finds the imports that do. */
function findFetched(pattern, ids, graph) {
  return ids
    .filter((id) => id.startsWith(idOf('')) && /\.tsx?$/.test(id))
    .flatMap((id) => {
      const names = [...readFileSync(id, 'utf8').matchAll(pattern)].map(([, name]) => name.replace(/^[./]+/, ''))
      return graph
        .getModuleInfo(id)
        .dynamicallyImportedIds.filter((imported) => names.some((name) => imported.replace(/\.tsx?$/, '').endsWith(`/${name}`)))
    })
}

export function isStartChunk(fileName) {
  return stages.flatMap(chunkNamesOf).some((name) => fileName.startsWith(`${name}.`))
}

/** Each stage loads the next by itself, but only once it runs: with these lines in the page the browser has all by then. */
export function fetchFirstScreenEarly() {
  return {
    name: 'fetch-first-screen-early',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
        const holding = (id) => chunks.filter((chunk) => chunk.facadeModuleId === id || chunk.moduleIds.includes(id))
        const needed = new Set(firstScreenRoots.flatMap(holding))
        // Grows while it is walked.
        for (const { imports } of needed) for (const chunk of chunks) if (imports.includes(chunk.fileName)) needed.add(chunk)
        const styleSheets = new Set([...needed].flatMap((chunk) => [...(chunk.viteMetadata?.importedCss ?? [])]))
        const links = [
          ...[...styleSheets].map((name) => ({ rel: 'preload', as: 'style', crossorigin: true, href: `/${name}` })),
          ...[...needed].map(({ fileName }) => ({ rel: 'modulepreload', crossorigin: true, href: `/${fileName}` })),
        ]
        return links.filter(({ href }) => !html.includes(`"${href}"`)).map((attrs) => ({ tag: 'link', attrs, injectTo: 'head' }))
      },
    },
  }
}
