import { defineConfig } from 'vitest/config'
import { fileIconSymbols } from './scripts/file-icon-symbols.mjs'
import { iconMarkup } from './scripts/icon-markup.mjs'

export default defineConfig({
  plugins: [iconMarkup(), fileIconSymbols()],
  test: {
    include: ['src/**/*.test.ts', 'server/**/*.test.ts'],
    environment: 'node',
    testTimeout: 20_000,
    hookTimeout: 30_000,
    // The strict OpenCode client imports its own files without endings, which Node.js alone does not resolve.
    server: { deps: { inline: [/@opencode-ai\//] } },
  },
})
