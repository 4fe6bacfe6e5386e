import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig, defaultExclude } from 'vitest/config'
import { fileIconSymbols } from './scripts/vite/file-icon-symbols.mjs'
import { iconMarkup } from './scripts/vite/icon-markup.mjs'

// Starting a process takes longer than most test files do. Those that only call functions share theirs. One that fakes or
// starts something, by itself or with a `test-` helper, gets its own, and so does every test of the server.
const needsOwnProcess = /\bvi\b|\bglobalThis\b|\bprocess\.|\/test-|\/server\//
const root = join(import.meta.dirname, 'src')
const plainTests = readdirSync(root, { recursive: true, encoding: 'utf8' })
  .filter((file) => file.endsWith('.test.ts') && !needsOwnProcess.test(readFileSync(join(root, file), 'utf8')))
  .map((file) => `src/${file.replaceAll('\\', '/')}`)

export default defineConfig({
  plugins: [iconMarkup(), fileIconSymbols()],
  test: {
    projects: [
      { extends: true, test: { name: 'apart', include: ['{src,server}/**/*.test.ts'], exclude: [...defaultExclude, ...plainTests] } },
      { extends: true, test: { name: 'plain', include: plainTests, isolate: false, setupFiles: ['scripts/fresh-modules.mjs'] } },
    ],
    environment: 'node',
    testTimeout: 20_000,
    hookTimeout: 30_000,
    // What comes at once on a quiet machine may take seconds on a busy one.
    expect: { poll: { timeout: 15_000 } },
    // Many tests start programs and wait for them: a machine that was busy just then gets a second chance.
    retry: process.env.CI ? 2 : 0,
    // The strict OpenCode client imports its own files without endings, which Node.js alone does not resolve.
    server: { deps: { inline: [/@opencode-ai\//] } },
  },
})
