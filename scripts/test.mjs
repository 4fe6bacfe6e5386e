import './node-version.mjs'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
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
  check('Format', runTool('oxfmt', 'oxfmt', ['--check'], { quiet: true })),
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
tell('Passed only when tried again', browserTests.retried)
tell('Skipped', [...unitTests.skipped, ...browserTests.skipped])
// Whoever reads only the end of a long output finds them here.
tell('Failed', [...unitTests.failures, ...browserTests.failures])
console.log(`\n${passed} passed, ${failed} failed`)

function tell(heading, tests) {
  if (tests.length > 0) console.log(`\n${heading}:\n${tests.join('\n')}`)
}

async function check(name, running) {
  const isFine = (await running) === 0
  console.log(`${name}: ${isFine ? 'fine' : 'FAILED, see above'}`)
  return isFine
}

async function runUnitTests() {
  const file = join(reports, 'unit.json')
  const code = await runTool('vitest', 'vitest', ['run', '--reporter=default', '--reporter=json', `--outputFile=${file}`])
  const { numPassedTests = 0, numFailedTests = 0, testResults = [] } = readReport(file)
  const skipped = testResults.flatMap(listSkipped)
  return { ...count(code, numPassedTests, numFailedTests), skipped, failures: testResults.flatMap(listFailures) }
}

async function runBrowserTests() {
  if (!(await hasChromium)) {
    console.error('There is no Chromium for the browser tests, and none could be installed.')
    return { ...count(1, 0, 0), skipped: [], retried: [], failures: [] }
  }
  const file = join(reports, 'browser.json')
  const env = { PLAYWRIGHT_JSON_OUTPUT_NAME: file, BUILT_GALLERY: gallery }
  const code = await runTool('@playwright/test', 'playwright', ['test', '--reporter=list,json'], { env })
  const { stats = {}, suites = [] } = readReport(file)
  const { expected = 0, unexpected = 0, flaky = 0 } = stats
  const list = (status) => suites.flatMap((suite) => listBrowserTests(suite, status))
  return { ...count(code, expected + flaky, unexpected), skipped: list('skipped'), retried: list('flaky'), failures: list('unexpected') }
}

/** Vitest reports a file that could not be loaded as failed, without a test. */
function listFailures({ name, status, assertionResults = [] }) {
  const failed = assertionResults.filter((test) => test.status === 'failed')
  const file = relative(root, name)
  if (failed.length === 0 && status === 'failed') return [file]
  return failed.map(({ title, failureMessages: [message = ''] = [] }) => `${file}: ${title}${tellReason(message)}`)
}

/** What a test needs that this machine lacks stands in its title, or in that of its group. */
function listSkipped({ name, assertionResults = [] }) {
  const skipped = assertionResults.filter((test) => test.status === 'skipped' || test.status === 'pending')
  return skipped.map(({ fullName }) => `${relative(root, name)}: ${fullName}`)
}

/** The end of a long output is often all that is kept of it. */
function tellReason(message) {
  const lines = stripVTControlCharacters(message)
    .split('\n')
    .filter((line) => line.trim() !== '' && !line.includes('node_modules'))
  return lines
    .slice(0, 12)
    .map((line) => `\n    ${line.slice(0, 300)}`)
    .join('')
}

function listBrowserTests({ file, specs = [], suites = [] }, status) {
  const found = specs.flatMap(({ title, tests }) => tests.filter((test) => test.status === status).map((test) => ({ title, ...test })))
  const reason = ({ results = [], annotations = [] }) =>
    tellReason(results.find((result) => result.error)?.error.message ?? annotations.find(({ type }) => type === 'skip')?.description ?? '')
  return [...found.map((test) => `${file}: ${test.title}${reason(test)}`), ...suites.flatMap((suite) => listBrowserTests(suite, status))]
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
