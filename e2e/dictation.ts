/*
 * Lets tests speak without a person: Chromium takes a recorded file of spoken numbers for its
 * microphone, and a speech service opened by the test turns the samples back into numbers.
 * useSpeech has to be called while a test file loads, since it sets how the browser is launched
 * and opens the service that the other helpers read later. A test may put refuse or holdBack in
 * the place of the service's answer, and then follows the outcome through dictationOf.
 */
import type { Page } from '@playwright/test'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium, findHeadlessShell, withoutOwnPages } from '../scripts/chromium.mjs'
import { openSpeechService } from '../server/voice/test-speech-service'
import { chatOf } from './composer'
import { hearNumbers, recordNumbers } from './spoken-numbers'
import { expect, test } from './workspace'

const recording = join(tmpdir(), 'morvalen-spoken-numbers.wav')
/**
 * With noloop the recording is played once; otherwise Chromium starts it again at its end and the
 * count begins anew.
 */
const fakeMicrophone = [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  `--use-file-for-fake-audio-capture=${recording}%noloop`,
]

/** There once the tests run. */
export let service: Awaited<ReturnType<typeof openSpeechService>>

/** For a file whose tests speak: their browser hears somebody count, and a service writes that down. */
export function useSpeech(): void {
  test.use({
    launchOptions: { executablePath: findHeadlessShell() ?? findChromium() ?? undefined, args: [...withoutOwnPages, ...fakeMicrophone] },
  })
  test.skip(({ browserName }) => browserName !== 'chromium', 'only Chromium takes a file for a microphone')
  test.beforeAll(async () => {
    recordNumbers(recording, 58)
    service = await openSpeechService(({ samples }) => hearNumbers(samples))
  })
  // Where all is skipped it was never opened.
  test.afterAll(() => service?.close())
}

export const refuse: typeof service.answer = (_, response) => {
  response.writeHead(500).end()
  return null
}

/** Until the answered function is called, the service thinks. */
export function holdBack(answer: typeof service.answer): () => void {
  // The promise runs its function at once, so goOn is already the resolver when it is returned.
  // Speech that comes after the call is answered without a wait.
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  service.answer = (...speech) => mayGoOn.then(() => answer(...speech))
  return goOn
}

/**
 * A function, because service is empty until beforeAll has run.
 */
export const ownService = () => ({ sttProvider: 'openai-compatible', sttServerUrl: service.address })

export function dictationOf(page: Page) {
  // Over the composer while somebody speaks, and above its text after that.
  const panel = page.getByRole('dialog', { name: 'Dictation' }).or(page.getByRole('group', { name: 'Dictation' }))
  return {
    panel,
    start: () => chatOf(page).card.getByRole('button', { name: 'Dictate' }).click(),
    press: (name: string) => panel.getByRole('button', { name, exact: true }).click(),
    // The word boundaries keep 5 from being found in 15 or 58.
    heard: (number: number) => expect(panel.getByRole('insertion')).toContainText(new RegExp(`\\b${number}\\b`), { timeout: 60_000 }),
    recorded: (time: string) => expect(panel).toContainText(time, { timeout: 60_000 }),
  }
}

export async function openDraftIn(page: Page, project: string): Promise<void> {
  const row = page.locator('[data-sidebar-sticky-header]', { hasText: project })
  await row.hover()
  await row.getByRole('button', { name: 'New session in this project' }).click()
}
