import './node-version.mjs'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildWhenOld } from './build.mjs'
import { installChromium } from './chromium.mjs'
import { installMissing } from './install.mjs'
import { root, runTool } from './run.mjs'

// Everything that must hold: types, lint, the build, unit tests, browser tests. The last line adds up the tests.

await installMissing()
const reports = mkdtempSync(join(tmpdir(), 'morvalen-test-'))
const gallery = join(root, 'dist', 'gallery')

// All that only prepares goes on side by side. The tests of both kinds fill the machine by themselves, so they take turns.
const hasChromium = installChromium()
const checking = Promise.all([
  check('Types', runTool('typescript', 'tsc', ['--noEmit'], { quiet: true })),
  check('Lint', runTool('oxlint', 'oxlint', ['-c', 'oxlint.config.mjs', '--quiet'], { quiet: true })),
  check('Gallery', runTool('vite', 'vite', ['build', '--mode', 'gallery', '--logLevel', 'warn'], { quiet: true })),
])
await buildWhenOld()
const checks = await checking
const unitTests = await runUnitTests()
const browserTests = await runBrowserTests()
rmSync(reports, { recursive: true, force: true })

const passed = unitTests.passed + browserTests.passed
const failed = unitTests.failed + browserTests.failed
process.exitCode = failed === 0 && checks.every(Boolean) ? 0 : 1
if (browserTests.retried.length > 0) console.log(`\nPassed only when tried again:\n${browserTests.retried.join('\n')}`)
console.log(`\n${passed} passed, ${failed} failed`)

async function check(name, running) {
  const isFine = (await running) === 0
  console.log(`${name}: ${isFine ? 'fine' : 'FAILED, see above'}`)
  return isFine
}

async function runUnitTests() {
  const file = join(reports, 'unit.json')
  const code = await runTool('vitest', 'vitest', ['run', '--reporter=default', '--reporter=json', `--outputFile=${file}`])
  const { numPassedTests = 0, numFailedTests = 0 } = readReport(file)
  return count(code, numPassedTests, numFailedTests)
}

async function runBrowserTests() {
  if (!(await hasChromium)) {
    console.error('There is no Chromium for the browser tests, and none could be installed.')
    return { ...count(1, 0, 0), retried: [] }
  }
  const file = join(reports, 'browser.json')
  const env = { PLAYWRIGHT_JSON_OUTPUT_NAME: file, BUILT_GALLERY: gallery }
  const code = await runTool('@playwright/test', 'playwright', ['test', '--reporter=list,json'], { env })
  const { stats = {}, suites = [] } = readReport(file)
  const { expected = 0, unexpected = 0, flaky = 0 } = stats
  return { ...count(code, expected + flaky, unexpected), retried: suites.flatMap(listRetried) }
}

function listRetried({ file, specs = [], suites = [] }) {
  const retried = specs.filter(({ tests }) => tests.some(({ status }) => status === 'flaky'))
  return [...retried.map(({ title }) => `${file}: ${title}`), ...suites.flatMap(listRetried)]
}

/** A runner that fails without a failed test (a file that can't be loaded, say) counts as one. */
function count(code, passed, failed) {
  return { passed, failed: code === 0 ? failed : Math.max(failed, 1) }
}

function readReport(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}
