import { readdir, readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin, type UserConfig } from 'vite'
import { droppableFunctions, nameSchemaMaker } from './scripts/vite/droppable-schemas.mjs'
import { fileIconSymbols } from './scripts/vite/file-icon-symbols.mjs'
import { iconMarkup } from './scripts/vite/icon-markup.mjs'
import { leaveOutJsonSchemas } from './scripts/vite/leave-out-json-schemas.mjs'
import { bringGrammars, leaveGrammarsToFiles } from './scripts/vite/shared-grammars.mjs'
import { fetchFirstScreenEarly, isStartChunk, startChunks } from './scripts/vite/start-chunks.mjs'
import { splitStartData } from './scripts/vite/start-data.mjs'
import { keepWorkerEntriesAlone } from './scripts/vite/worker-entries.mjs'
import { servedProviderLogos } from './src/contract/provider-logos.ts'

export default defineConfig(({ mode }) => (mode === 'gallery' ? gallery : program))

// A worker loads its parts as it needs them, each from a file of its own, like the pages do.
const worker: UserConfig['worker'] = {
  format: 'es',
  rolldownOptions: { output: { entryFileNames: 'assets/[name].[hash].js', chunkFileNames: 'assets/[name].[hash].js' } },
}

// What is left out of one page is left out of all: tests of the widgets must meet what ships.
const pagePlugins = [nameSchemaMaker(), leaveOutJsonSchemas(), react(), tailwindcss(), iconMarkup(), fileIconSymbols()]
/** From here on they know `:dir()`. For older ones it would be replaced by a list of languages, and English texts stand in Arabic windows, too. */
const cssTarget = ['chrome120', 'firefox115', 'safari16.4']
const treeshake = { manualPureFunctions: droppableFunctions }
/** On a slow or busy machine each build would end with a table of its steps. */
const checks = { bundlerTimings: false }

// One build makes all programs: the pages in dist/client, the server with the demonstration agent and the speech engine in dist/server.
const program: UserConfig = {
  worker: { ...worker, plugins: () => [leaveGrammarsToFiles(), keepWorkerEntriesAlone()] },
  plugins: [
    leaveGrammarsToFiles(),
    bringGrammars(),
    splitStartData(),
    ...pagePlugins,
    bringProviderLogos(),
    fetchFirstScreenEarly(),
    packPages(),
  ],
  environments: {
    client: {
      build: {
        outDir: 'dist/client',
        target: 'es2023',
        cssTarget,
        modulePreload: { polyfill: false },
        // Big libraries come in chunks of their own, loaded when they are first needed.
        chunkSizeWarningLimit: 5_000,
        rolldownOptions: {
          input: { main: 'index.html' },
          checks,
          treeshake,
          output: {
            // Diagnostics know the main entry by this form of its name, so no other chunk has it.
            entryFileNames: 'assets/[name]-[hash].js',
            chunkFileNames: 'assets/[name].[hash].js',
            codeSplitting: startChunks(),
          },
        },
      },
    },
    ssr: {
      // Node.js takes longer to find and read their hundreds of files than to run them.
      resolve: { noExternal: ['zod', 'yaml', 'hono', '@hono/node-server', 'ws', 'fflate', 'jsonc-parser', 'chokidar', 'readdirp'] },
      build: {
        outDir: 'dist/server',
        target: 'node20',
        copyPublicDir: false,
        rolldownOptions: {
          checks,
          input: {
            main: 'server/main.ts',
            embedded: 'server/embedded.ts',
            agent: 'server/agent/main.ts',
            'embedded-agent': 'server/agent/start-agent.ts',
            speech: 'server/voice/local/engine-process.ts',
            'starter-process': 'server/processes/starter-process.js',
            'space-process': 'server/spaces/inside/space-process.js',
            'space-files': 'server/spaces/inside/space-files.ts',
          },
          output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
        },
      },
    },
  },
  builder: {
    buildApp: async (builder) => {
      await Promise.all(Object.values(builder.environments).map((environment) => builder.build(environment)))
    },
  },
}

// The widgets by themselves, for browser tests and measurements. No server of ours has this page.
const gallery: UserConfig = {
  worker,
  plugins: pagePlugins,
  publicDir: false,
  build: {
    outDir: 'dist/gallery',
    assetsDir: 'gallery-assets',
    target: 'es2023',
    cssTarget,
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: { input: 'gallery.html', checks, treeshake },
  },
}

/** Phones and editors have the pages without our server. */
function bringProviderLogos(): Plugin {
  return {
    name: 'bring-provider-logos',
    apply: 'build',
    applyToEnvironment: (environment) => environment.name === 'client',
    async generateBundle() {
      const { resolve } = createRequire(import.meta.url)
      for (const [id, file] of servedProviderLogos) {
        this.emitFile({ type: 'asset', fileName: `logos/${id}.svg`, source: await readFile(resolve(file)) })
      }
    },
  }
}

/** Packs the pages and their files once, here, so that the server never has to. */
function packPages(): Plugin {
  const packable = /\.(html|js|css|svg|json|webmanifest|wasm|txt)$/
  const smallestWorthwhile = 1400
  const brotli = promisify(brotliCompress)
  const pack = promisify(gzip)

  async function packFile(path: string): Promise<void> {
    const content = await readFile(path)
    if (content.length < smallestWorthwhile) return
    // Every start waits for a few files. The hundreds of grammars are not worth the time that the build would take for them.
    const isAwaited = isStartChunk(basename(path)) || path.endsWith('.css')
    const params = { [constants.BROTLI_PARAM_QUALITY]: isAwaited ? 11 : 5, [constants.BROTLI_PARAM_SIZE_HINT]: content.length }
    await Promise.all([
      brotli(content, { params }).then((packed) => writeFile(`${path}.br`, packed)),
      pack(content, { level: isAwaited ? 9 : 4 }).then((packed) => writeFile(`${path}.gz`, packed)),
    ])
  }

  return {
    name: 'pack-pages',
    apply: 'build',
    applyToEnvironment: (environment) => environment.name === 'client',
    async writeBundle({ dir = '' }) {
      const names = await readdir(dir, { recursive: true })
      await Promise.all(names.filter((name) => packable.test(name)).map((name) => packFile(join(dir, name))))
    },
  }
}
