import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig, defaultExclude } from 'vitest/config'
import { fileIconSymbols } from './scripts/vite/file-icon-symbols.mjs'
import { iconMarkup } from './scripts/vite/icon-markup.mjs'

// Starting a process takes longer than most test files do, so they share theirs. One that replaces modules or starts programs
// or servers, by itself or with a `test-` helper, gets its own.
const needsOwnProcess = {
  src: /\bvi\.(do)?mock\b|\bprocess\.|\/server\/|\/test-(device|session-window|trouble|window)'/,
  server: /\bvi\.(do)?mock\b|\bprocess\.|\/test-|child_process|createServer|\/(listener|start-agent)'/,
}
const sharingTests = Object.entries(needsOwnProcess).flatMap(([folder, sign]) => {
  const root = join(import.meta.dirname, folder)
  return readdirSync(root, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.test.ts') && !sign.test(readFileSync(join(root, file), 'utf8')))
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
})

export default defineConfig({
  plugins: [iconMarkup(), fileIconSymbols()],
  test: {
    projects: [
      { extends: true, test: { name: 'apart', include: ['{src,server}/**/*.test.ts'], exclude: [...defaultExclude, ...sharingTests] } },
      { extends: true, test: { name: 'together', include: sharingTests, isolate: false, setupFiles: ['scripts/fresh-modules.mjs'] } },
    ],
    environment: 'node',
    setupFiles: ['scripts/patient-waits.mjs', 'scripts/fetch-as-window.mjs'],
    env: { GIT_CONFIG_SYSTEM: join(import.meta.dirname, 'scripts/test-git.config') },
    // What comes at once on a quiet machine may take very long on a busy one.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
    // Many tests start programs and wait for them: a machine that was busy just then gets a second chance.
    retry: process.env.CI ? 2 : 0,
  },
})
