import { defineConfig, devices } from '@playwright/test'
import { findChromium, findHeadlessShell, withoutOwnPages as args } from './scripts/chromium.mjs'

const executablePath = findHeadlessShell() ?? findChromium() ?? undefined

// Every worker starts the built server for itself (e2e/server.ts), so tests run side by side without meeting.
export default defineConfig({
  testDir: 'e2e',
  fullyParallel: true,
  forbidOnly: Boolean(process.env.CI),
  // A test keeps about one core busy: its page, its server and itself.
  workers: '90%',
  // Some tests watch the time of single frames: a machine that was busy just then gets a second chance.
  retries: process.env.CI ? 2 : 0,
  timeout: 90_000,
  expect: { timeout: 15_000 },
  reporter: 'list',
  projects: [
    // For tests of what a browser does around its pages, such as showing notifications or connecting ahead.
    {
      name: 'whole-browser',
      grep: /@whole-browser/,
      use: { channel: 'chromium', launchOptions: { executablePath: findChromium() ?? undefined, args } },
    },
    // The other workers keep all cores busy, so a page that spreads its script over threads, or reads it there, only pays for these.
    {
      name: 'together',
      grepInvert: /@alone|@whole-browser/,
      use: {
        launchOptions: {
          executablePath,
          args: [`${args[0]},ScriptStreaming`, ...args.slice(1), '--js-flags=--single-threaded', '--renderer-process-limit=1'],
        },
      },
    },
    // Tests that watch the time of single frames come last and one by one, when nothing else keeps the machine busy.
    // What Playwright records beside a test would take time from the page.
    { name: 'alone', grep: /@alone/, workers: 1, dependencies: ['whole-browser', 'together'], use: { trace: 'off' } },
  ],
  use: {
    ...devices['Desktop Chrome'],
    // A worker's tests follow each other in one window, emptied between them: beginning a new one costs more than many a test.
    reuseContext: true,
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath, args },
    // Recording every test would double the time of all.
    trace: 'on-first-retry',
    screenshot: 'only-on-failure',
  },
})
