import { fileURLToPath } from 'node:url'
import { normalizePath } from 'vite'

// Left to itself the bundler cuts the first screen into a hundred files, one for each set of views that share a module. Here
// the start comes in a few, by the stage at which it is run. A module belongs to the first stage that imports it.
// Whoever imports one module of a stage runs all of them: the page must import none of a later stage before its time.

const stages = [
  { name: 'page', roots: ['entries/main.tsx'] },
  { name: 'stores', roots: ['entries/begin.ts'] },
  { name: 'frame', roots: ['entries/application.tsx'] },
  {
    name: 'first-screen',
    roots: [
      'sidebar/session-sidebar.tsx', 'sidebar/follow-worktrees.ts', 'sidebar/header/main-header.tsx',
      'chat/transcript/session-chat-pane.tsx',
    ],
  },
  // Fetched at once only by a window that begins with a session.
  { name: 'markdown', roots: ['markdown/markdown-renderer.tsx'], isLater: true },
  { name: 'session', roots: ['chat/transcript/view/session-transcript.tsx', 'chat/composer/floating-panels.tsx'], isLater: true },
]

const idOf = (root) => normalizePath(fileURLToPath(new URL(`../src/${root}`, import.meta.url)))
const chunkNamesOf = ({ name }) => [name, `${name}-libraries`]

/** The bundler's `codeSplitting`. Libraries change seldom, so they have files of their own that browsers keep. */
export function startChunks() {
  let stageById = null
  const name = (id, graph) => {
    stageById ??= assignStages(graph)
    const stage = stageById.get(id)
    // The page's entry stays a file of its own.
    if (!stage || id === idOf('entries/main.tsx')) return null
    return chunkNamesOf(stage)[id.includes('/node_modules/') ? 1 : 0]
  }
  return { includeDependenciesRecursively: false, groups: [{ name, debugName: 'start' }] }
}

function assignStages(graph) {
  const stageById = new Map()
  for (const stage of stages) {
    const ids = new Set(stage.roots.map(idOf))
    // Grows while it is walked.
    for (const id of ids) {
      if (stageById.has(id)) continue
      const module = graph.getModuleInfo(id)
      if (!module) throw new Error(`${id} is named in scripts/start-chunks.mjs, but is not part of the application.`)
      stageById.set(id, stage)
      for (const imported of module.importedIds) ids.add(imported)
    }
  }
  return stageById
}

export function isStartChunk(fileName) {
  return stages.flatMap(chunkNamesOf).some((name) => fileName.startsWith(`${name}.`))
}

/** Each stage loads the next by itself, but only once it runs: with these lines in the page the browser has all by then. */
export function fetchFirstScreenEarly() {
  const roots = stages.filter(({ isLater }) => !isLater).flatMap((stage) => stage.roots.map(idOf))
  return {
    name: 'fetch-first-screen-early',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
        const needed = new Set(chunks.filter((chunk) => [chunk.facadeModuleId, ...chunk.moduleIds].some((id) => roots.includes(id))))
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
