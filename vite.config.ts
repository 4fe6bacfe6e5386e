import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type HtmlTagDescriptor, type Plugin, type UserConfig } from 'vite'
import { iconMarkup } from './scripts/icon-markup.mjs'

export default defineConfig(({ mode }) => (mode === 'gallery' ? gallery : program))

// A worker loads its parts as it needs them, each from a file of its own, like the pages do.
const worker: UserConfig['worker'] = {
  format: 'es',
  rolldownOptions: { output: { entryFileNames: 'assets/[name].[hash].js', chunkFileNames: 'assets/[name].[hash].js' } },
}

const pagePlugins = [react(), tailwindcss(), iconMarkup()]

// One build makes both programs: the pages in dist/client, the server and the demonstration agent in dist/server.
const program: UserConfig = {
  worker,
  plugins: [...pagePlugins, fetchApplicationEarly(), packPages()],
  environments: {
    client: {
      build: {
        outDir: 'dist/client',
        target: 'es2023',
        modulePreload: { polyfill: false },
        // Big libraries come in chunks of their own, loaded when they are first needed.
        chunkSizeWarningLimit: 5_000,
        rolldownOptions: {
          input: { main: 'index.html' },
          output: {
            // Diagnostics know the main entry by this form of its name, so no other chunk has it.
            entryFileNames: 'assets/[name]-[hash].js',
            chunkFileNames: 'assets/[name].[hash].js',
            codeSplitting: { groups: [{ name: 'react', test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ }] },
          },
        },
      },
    },
    ssr: {
      build: {
        outDir: 'dist/server',
        target: 'node20',
        copyPublicDir: false,
        rolldownOptions: {
          input: { main: 'server/main.ts', agent: 'server/agent/main.ts' },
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
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: { input: 'gallery.html' },
  },
}

/** The page's entry loads the application by itself, but only once it runs: with these lines the browser has it by then. */
function fetchApplicationEarly(): Plugin {
  return {
    name: 'fetch-application-early',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
        const needed = new Set(chunks.filter(({ facadeModuleId }) => facadeModuleId?.endsWith('/src/entries/application.tsx')))
        // Grows while it is walked.
        for (const { imports } of needed) for (const chunk of chunks) if (imports.includes(chunk.fileName)) needed.add(chunk)
        const styleSheets = new Set([...needed].flatMap((chunk) => [...(chunk.viteMetadata?.importedCss ?? [])]))
        const links: HtmlTagDescriptor['attrs'][] = [
          ...[...styleSheets].map((name) => ({ rel: 'preload', as: 'style', crossorigin: true, href: `/${name}` })),
          ...[...needed].map(({ fileName }) => ({ rel: 'modulepreload', crossorigin: true, href: `/${fileName}` })),
        ]
        return links.filter((link) => !html.includes(`"${link?.href}"`)).map((attrs) => ({ tag: 'link', attrs, injectTo: 'head' }))
      },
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
    const params = { [constants.BROTLI_PARAM_QUALITY]: 9, [constants.BROTLI_PARAM_SIZE_HINT]: content.length }
    await Promise.all([
      brotli(content, { params }).then((packed) => writeFile(`${path}.br`, packed)),
      pack(content, { level: 9 }).then((packed) => writeFile(`${path}.gz`, packed)),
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
