/*
 * Checks how an answer is read aloud, mostly through a local speech service that notes each
 * request in spoken and replies with whatever speak returns. Its record and its reply are set back
 * before each test, because one service is shared by them all. Audio is wrapped before the page
 * loads, so the tests can ask the players themselves whether there is sound, and not just trust
 * the notice on the screen. The last test replaces the voice of the browser instead and notes what
 * it is told to say.
 */
import type { Page } from '@playwright/test'
import { hum, openSpeechService } from '../server/voice/test-speech-service'
import { chatOf, openChat, pressOnMessage } from './composer'
import { expect, test, type Workspace } from './workspace'

let service: Awaited<ReturnType<typeof openSpeechService>>

test.beforeAll(async () => {
  service = await openSpeechService(() => '')
})
test.beforeEach(() => {
  service.spoken.length = 0
  service.speak = () => hum(1)
})
test.afterAll(() => service.close())

/** Opens a chat with a long answer. */
async function openAnswer(page: Page, { agent }: Workspace) {
  const session = await agent.createSession()
  await agent.show(session, 'markdown')
  // Reading starts from the last article, so the answer has to be complete before the chat opens.
  await agent.idle(session)
  await openChat(page, session)
  return readerOf(page)
}

/**
 * Ties the controls to one page, so that a test with two windows can hold a reader for each.
 */
function readerOf(page: Page) {
  return {
    notice: page.getByText('Reading aloud', { exact: true }),
    async start() {
      // With two windows open, the one that is to read may lie behind the other.
      await page.bringToFront()
      await pressOnMessage(page.getByRole('article').last(), 'More actions')
      await page.getByRole('menuitem', { name: 'Read aloud' }).click()
    },
    stop: () => page.getByRole('button', { name: 'Stop reading' }).click(),
    /** Whether a sound comes out of the window. */
    isHeard: () =>
      page.evaluate(() => Reflect.get(window, 'players').some((player: HTMLAudioElement) => !player.paused)) as Promise<boolean>,
  }
}

test.beforeEach(async ({ context }) => {
  // Belongs to the context and not to a page, so a window opened in the middle of a test gets it
  // as well.
  await context.addInitScript(() => {
    const players: HTMLAudioElement[] = []
    Reflect.set(window, 'players', players)
    window.Audio = new Proxy(window.Audio, {
      construct(target, args) {
        // The listener below is added before the page gets hold of the player. It therefore runs
        // first, and can keep this one error from the listeners of the page; other errors pass.
        const player = Reflect.construct(target, args) as HTMLAudioElement
        players.push(player)
        // Firefox complains of a machine without loudspeakers, and plays on.
        player.addEventListener('error', (event) => player.error?.message === 'OnMediaSinkAudioError' && event.stopImmediatePropagation())
        return player
      },
    })
  })
})

test('a voice reads the words of an answer, once and without what is only for the eye, and is silent at once when told', async ({
  page,
  workspace,
}) => {
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address, openaiCompatibleVoice: 'nova' })
  const { start, stop, notice, isHeard } = await openAnswer(page, workspace)
  await start()
  await expect(notice).toBeVisible()
  await expect.poll(() => service.spoken.length).toBeGreaterThan(4)
  expect(await isHeard()).toBe(true)
  await stop()
  // Asked once and without waiting, since the sound has to be gone as soon as the button was
  // pressed.
  expect(await isHeard()).toBe(false)
  await expect(notice).toBeHidden()
  // Equal sizes of set and list mean that no piece was requested twice. The heading "# Baking
  // bread at home" is sent without its mark and with a full stop, as a sentence.
  const texts = service.spoken.map(({ input }) => input)
  expect(new Set(texts).size).toBe(texts.length)
  expect(texts[0]).toBe('Baking bread at home.')
  expect(texts.join(' ')).not.toMatch(/[*#`|[\]]|https?:/)
  expect(service.spoken[0]).toMatchObject({ voice: 'nova', model: 'tts-1' })
})

test('another speed and another voice are heard as soon as they are chosen, and none once the session is deleted', async ({
  page,
  workspace,
}) => {
  // The pieces are long, so the first one is still playing when the settings change.
  service.speak = () => hum(60)
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address, openaiCompatibleVoice: 'nova' })
  const { start, notice, isHeard } = await openAnswer(page, workspace)
  await start()
  await expect(notice).toBeVisible()
  const heardFrom = (wanted: string) => service.spoken.filter(({ voice }) => voice === wanted).map(({ input }) => input)
  // The new speed is set on the running player. The pieces that were already fetched stay good and
  // must not be requested again.
  await workspace.saveSettings({ speechRate: 1.5 })
  await expect.poll(() => page.evaluate(() => Reflect.get(window, 'players').at(-1).playbackRate as number)).toBe(1.5)
  // Nothing is paid for twice.
  expect(heardFrom('nova')).toEqual([...new Set(heardFrom('nova'))])
  await workspace.saveSettings({ openaiCompatibleVoice: 'echo' })
  // The new voice begins with the piece that is being read, which is still the first, so both
  // voices have the same first text.
  await expect.poll(() => heardFrom('echo')[0]).toBe(heardFrom('nova')[0])
  await expect.poll(isHeard).toBe(true)
  const [session] = (await workspace.agent.client.session.list()).data
  await workspace.agent.client.session.remove({ sessionID: session!.id })
  await expect(notice).toBeHidden()
  expect(await isHeard()).toBe(false)
})

test('what a call or another program silences goes on where it was', async ({ page, workspace }) => {
  service.speak = () => hum(60)
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address })
  const { start, notice, isHeard } = await openAnswer(page, workspace)
  const place = () => page.evaluate(() => Reflect.get(window, 'players').at(-1).currentTime as number)
  await start()
  await expect(notice).toBeVisible()
  await expect.poll(place).toBeGreaterThan(0.5)
  // Pauses the player behind the back of the app, as a call would. The app has to notice it from
  // the player alone.
  await page.evaluate(() => Reflect.get(window, 'players').at(-1).pause())
  await expect(page.getByText('Reading aloud was interrupted')).toBeVisible()
  // The length is copied as a number, because spoken itself goes on growing. That it is the same
  // after going on shows that the sound already fetched is used again.
  const [former, { length }] = [await place(), service.spoken]
  await page.getByRole('button', { name: 'Go on' }).click()
  await expect(notice).toBeVisible()
  expect(await isHeard()).toBe(true)
  expect(await place()).toBeGreaterThanOrEqual(former)
  expect(service.spoken).toHaveLength(length)
})

test('a voice is tried with the key that has just been typed', async ({ page, workspace }) => {
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address })
  await page.goto('/?settings=voice')
  // The key is typed but never saved, so the request can only have it from the field.
  await page.getByLabel('API key of the voice service').fill('typed-key')
  await page.getByRole('button', { name: 'Try' }).click()
  await expect.poll(() => service.spoken[0]?.authorization).toBe('Bearer typed-key')
})

test('the window that began last is the only one that speaks', async ({ page, context, workspace }) => {
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address })
  const first = await openAnswer(page, workspace)
  // The second window shows the same chat in the same browser, and both keep their own players.
  const otherPage = await context.newPage()
  await otherPage.goto(page.url())
  const second = readerOf(otherPage)
  await first.start()
  await expect(first.notice).toBeVisible()
  await second.start()
  await expect(second.notice).toBeVisible()
  await expect(first.notice).toBeHidden()
  expect([await first.isHeard(), await second.isHeard()]).toEqual([false, true])
})

test('a service that refuses is not asked again, and the user is told why nothing is heard', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/422/)
  // A number in place of a sound makes the service refuse with that status.
  service.speak = () => 401
  // Raw and undivided, the whole answer goes out in a single request with its markup. So one entry
  // is expected, and it runs from the first heading to a later one across line breaks.
  const asWritten = { ttsInputMode: 'raw', ttsChunkedMode: false }
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address, ...asWritten })
  const { start } = await openAnswer(page, workspace)
  await start()
  await expect(page.getByText('The speech service wants a key.')).toBeVisible()
  expect(service.spoken).toHaveLength(1)
  expect(service.spoken[0]!.input).toMatch(/^# Baking bread at home\n[^]+\n## /)
  service.speak = () => hum(0)
  await start()
  await expect(page.getByText('The answer of the speech service is no sound.')).toBeVisible()
  // Both failures offer this button, so a count of one shows that just one of the notices is left.
  const setUp = page.getByRole('button', { name: 'Voice settings' })
  // The former failure has gone, sooner than it would by itself.
  await expect(setUp).toHaveCount(1, { timeout: 5_000 })
  await setUp.click()
  await expect(page.getByRole('textbox', { name: 'Address of the voice service' })).toHaveValue(service.address)
})

test('a reading outlasts a restart of the server, and goes on where the service ended it until the answer is taken back', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_CONNECTION|Failed to load|EventSource|WebSocket|fetching the script/)
  await workspace.saveSettings({ voiceProvider: 'openai-compatible', openaiCompatibleUrl: service.address })
  const { start, notice, isHeard } = await openAnswer(page, workspace)
  await start()
  await expect(notice).toBeVisible()
  await workspace.restart()
  // Counted after the restart, so further requests prove that the reading found its way back to
  // the new server.
  const { length } = service.spoken
  // A busy machine takes long to start a server.
  await expect.poll(() => service.spoken.length, { timeout: 45_000 }).toBeGreaterThan(length)
  const refused: string[] = []
  // Notes which pieces were turned down, to compare them with what is requested later.
  service.speak = ({ input }) => {
    refused.push(input)
    return 401
  }
  await expect(page.getByText('Reading aloud was interrupted')).toBeVisible()
  // The service works again and its record is emptied before going on, so what is found in it
  // afterwards was requested by the renewed reading.
  service.speak = () => hum(3)
  service.spoken.length = 0
  await page.getByRole('button', { name: 'Go on' }).click()
  await expect(notice).toBeVisible()
  expect(await isHeard()).toBe(true)
  // Pieces are fetched ahead, and the one whose turn it is may have been refused after a later one.
  expect(refused).toContain(service.spoken[0]!.input)
  await expect.poll(() => service.spoken.map(({ input }) => input)).toEqual(expect.arrayContaining(refused))
  // Taking back the answer removes the text that is being read, so the voice has to end with it.
  await chatOf(page).send('/undo ')
  await expect(notice).toBeHidden()
  expect(await isHeard()).toBe(false)
})

test('the browser speaks piece by piece in the language of the answer', async ({ page, workspace }) => {
  await page.addInitScript(() => {
    const said: string[] = []
    // Holds the utterance in progress, or null while the voice is silent. The functions below
    // share it to notice overlaps and cancelled pieces.
    let spoken: SpeechSynthesisUtterance | null = null
    const voice = { speak, cancel: end, getVoices: () => [{ name: 'Anna', lang: 'de-DE' }], addEventListener() {} }
    // The property of the browser is read-only, so a plain assignment would not replace it.
    Object.defineProperty(window, 'speechSynthesis', { value: voice })
    Reflect.set(window, 'said', said)
    function end() {
      spoken = null
    }
    function speak(utterance: SpeechSynthesisUtterance) {
      // This entry lacks the language in front, so the check of all the pieces fails if two ever
      // overlap.
      if (spoken) said.push('two at once')
      if (!utterance.text) return
      spoken = utterance
      said.push(`${utterance.lang}: ${utterance.text}`)
      Reflect.set(window, 'tone', [utterance.rate, utterance.pitch, utterance.volume])
      utterance.dispatchEvent(new Event('start'))
      setTimeout(
        () => {
          // A piece that was cancelled or replaced in the meantime must not report an end. For the
          // others the state is cleared before the event, because a listener may speak the next
          // piece at once, and that would look like an overlap.
          if (spoken !== utterance) return
          end()
          utterance.dispatchEvent(new Event('end'))
          // The fourth is still being spoken when the test ends it.
        },
        said.length < 4 ? 50 : 60_000,
      )
    }
  })
  const said = () => page.evaluate(() => Reflect.get(window, 'said') as string[])
  await workspace.saveSettings({ speechRate: 1.5, speechPitch: 0.5, speechVolume: 0.25 })
  const { start, stop, notice } = await openAnswer(page, workspace)
  await start()
  await expect.poll(async () => (await said()).length).toBeGreaterThan(3)
  await stop()
  const heard = await said()
  // The only voice on offer is German, so this language must come from the answer.
  expect(heard[0]).toBe('en-US: Baking bread at home.')
  expect(heard.every((piece) => piece.startsWith('en-US: '))).toBe(true)
  await expect(notice).toBeHidden()
  expect(await said()).toEqual(heard)
  expect(await page.evaluate(() => Reflect.get(window, 'tone'))).toEqual([1.5, 0.5, 0.25])
  // A service without a key is as good as none.
  await workspace.saveSettings({ voiceProvider: 'openai', ttsInputMode: 'raw' })
  // Reading begins again from the first piece, in the voice of the browser. The record already
  // holds four entries or more, so this piece lasts a minute and exactly one is added.
  await start()
  await expect.poll(said).toEqual([...heard, heard[0]])
})
