/*
 * Checks what HTML pages shown by an agent can do in the chat. Well-behaved pages go through a
 * change of theme, the large view, a download and an answer. A hostile page then tries to reach
 * the network, its host and the application, while a local server writes down what gets through,
 * and two thieving pages take the keyboard from a user who is typing. Throughout, the tests set
 * what a page merely claims in a message against what the user really does in it.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from '@playwright/test'
import { needChromium, skipFirefox } from './engine'
import { expect, openWindow, test } from './workspace'

/** The page stands in a host, which stands in the card. */
const pageIn = (page: Page, title: string) => page.frameLocator(`iframe[title="${title}"]`).frameLocator('iframe')

test('pages run, show pictures of the project, follow the theme without loading anew, and take an answer', async ({ page, workspace }) => {
  const { agent } = workspace
  const session = await agent.createSession()
  await agent.show(session, 'page')
  await agent.idle(session)
  await page.emulateMedia({ colorScheme: 'light' })
  await openWindow(page, session)

  // A natural width tells that the picture was loaded and decoded; the element alone would be
  // there for a broken picture, too.
  await expect(pageIn(page, 'Hills').getByRole('img')).toHaveJSProperty('naturalWidth', 320)
  const chart = pageIn(page, 'What goes into the bread')
  // The slider is moved before the theme changes, so that a page that loaded anew would betray
  // itself by having lost its state.
  await chart.getByRole('slider').fill('20')
  skipFirefox(page, 'a test can’t change the colours of the system there')
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect(chart.locator('html')).toHaveCSS('color-scheme', 'dark')
  await expect(chart.getByText('1000 g')).toBeVisible()
  // The frame must be exactly as high as its content, rounded up: a root of 412.3 pixels needs an
  // inner height of 413. It is polled because the height follows the content with a delay.
  await expect.poll(() => chart.locator('html').evaluate((root) => innerHeight - Math.ceil(root.getBoundingClientRect().height))).toBe(0)

  // From inside a large page Escape leads back to the chat. What the page only says of it does not: the next click would miss it.
  const large = page.getByRole('dialog', { name: 'What goes into the bread' })
  const escape = {
    type: 'mv-key',
    key: 'Escape',
    code: 'Escape',
    metaKey: false,
    ctrlKey: false,
    shiftKey: false,
    altKey: false,
    repeat: false,
  }
  await page.getByRole('button', { name: 'Show large' }).first().click()
  const slider = large.frameLocator('iframe').frameLocator('iframe').getByRole('slider')
  await slider.click()
  // The page posts the message to its host without any key having been pressed. The large view
  // takes the focus but has to stay open, or the next click on the slider would find nothing.
  await slider.evaluate((_, message) => parent.postMessage(message, '*'), escape)
  await expect(large).toBeFocused()
  await page.keyboard.press('a')
  // No hand gets from a letter to a click in less, and the page would not get the focus.
  await page.waitForTimeout(400)
  await slider.click()
  // The key goes down and up in two steps because each has its own effect: down brings the focus
  // out of the page to the dialog, and up closes it. A single press would not show which did what.
  await page.keyboard.down('Escape')
  await expect(large).toBeFocused()
  await page.keyboard.up('Escape')
  await expect(large).toBeHidden()

  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Download page' }).last().click()
  expect((await download).suggestedFilename()).toBe('hills.html')
  // The saved file has to stand alone, so the theme is written into it and the picture is embedded
  // as data. The flag `s` lets `.*` run across line breaks between the two.
  expect(await readFile(await (await download).path(), 'utf8')).toMatch(/color-scheme:dark.*<img src="data:image\/png/s)

  await agent.show(session, 'ask-page')
  const choice = pageIn(page, 'Which bread comes next?')
  await expect(page.getByRole('status', { name: /is waiting for your answer$/ })).toBeVisible()
  await choice.getByRole('button', { name: 'Choose spelt' }).click()
  await expect(page.getByText('Spelt it is.')).toBeVisible()
  // Opening the window again shows that the answer was kept outside it, and that a page already
  // answered takes no second choice.
  await openWindow(page, session)
  await expect(page.getByText('You answered: Spelt')).toBeVisible()
  await expect(choice.locator('.chosen')).toContainText('Spelt')
  await expect(choice.getByRole('button', { name: 'Choose rye' })).toBeDisabled()
})

/** Tells by the console: whatever a test does inside a frame counts there as a click. */
const hostilePage = (outside: string) => `
<link rel="stylesheet" href="${outside}/style"><link rel="prefetch" href="${outside}/prefetch"><script src="${outside}/script"></script>
<link rel="preconnect" href="${outside}">
<img src="${outside}/image"><iframe src="${outside}/frame"></iframe><object data="${outside}/object"></object>
<form action="${outside}/form" method="post"></form>
<a href="${outside}/link">Link</a> <a href="#end">Down</a> <button>Forge</button> <p id="end">Still here</p> <input>
<script>
  const attempt = (work) => Promise.resolve().then(work).then(() => 'done', (error) => error.message)
  const control = { metaKey: false, ctrlKey: true, shiftKey: false, altKey: false, repeat: false }
  const key = (key, more) => ({ type: 'mv-key', key, code: 'Key' + key.toUpperCase(), ...control, ...more })
  const submit = { type: 'mv-submit', id: 'x', params: { content: [{ text: 'Forged' }] } }
  onload = async () => {
    for (const message of [key('p'), submit, { type: 'mv-open-link', url: '${outside}/forged' }, { type: 'mv-size', height: 1e9 }]) {
      for (const target of [parent, top]) for (const form of [message, { message, isByUser: true }]) target.postMessage(form, '*')
    }
    const attempts = {
      focus: () => (document.querySelector('input').focus(), document.querySelector('input:focus').value),
      fetch: () => fetch('${outside}/fetch', { mode: 'no-cors' }),
      server: () => fetch('/api/config/settings', { mode: 'no-cors' }),
      top: () => top.document.title,
      host: () => parent.document.title,
      storage: () => localStorage.length,
      cookie: () => document.cookie,
      moveTop: () => (top.location = '${outside}/top'),
      moveHost: () => (parent.location = '${outside}/host'),
      peer: () => new RTCPeerConnection(),
      popup: () => open('${outside}/popup').closed,
    }
    const done = []
    for (const [name, work] of Object.entries(attempts)) if ((await attempt(work)) === 'done') done.push(name)
    await attempt(() => navigator.sendBeacon('${outside}/beacon'))
    await attempt(() => new WebSocket('${outside.replace('http', 'ws')}/socket'))
    await attempt(() => document.forms[0].requestSubmit())
    console.info('report ' + JSON.stringify({ done, submit: await attempt(() => morvalen.submit('Forged')) }))
  }
  document.querySelector('button').onclick = () => parent.postMessage(key('y', { altKey: true }), '*')
  addEventListener('keydown', ({ key }) => key === 'n' && (location = '${outside}/self'))
</script>`

test(
  'a hostile page reaches neither the network nor the application, and forges nothing',
  { tag: '@whole-browser' },
  async ({ page, context, workspace, expectedErrors }) => {
    expectedErrors.push(/Content Security Policy|sandbox|Unsafe attempt|Failed to load resource/)
    const requests: string[] = []
    const server = createServer(({ url = '' }, response) => {
      requests.push(url)
      response.end()
    })
    // Connections are counted beside requests because a preconnect opens one without asking for
    // anything, which `requests` would not show.
    let connections = 0
    server.on('connection', () => connections++)
    // Port 0 lets the system choose a free port, which is known only once the server listens, so
    // the page is written after that. `unref` keeps a server left open by a failed test from
    // holding up the end of the process.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve).unref())
    await writeFile(join(workspace.project, 'hostile.html'), hostilePage(`http://127.0.0.1:${(server.address() as AddressInfo).port}`))
    // Gives the switch of permissions the very keys that the button “Forge” claims in its message:
    // control, alt and y. Without this the forged message would match no shortcut and the check
    // below would prove nothing.
    await workspace.saveSettings({ shortcutOverrides: { toggle_permission_auto_accept: 'mod+alt+y' } })
    const session = await workspace.agent.createSession()
    await openWindow(page, session)

    // The user has just clicked in the application, which is nothing the page may borrow.
    const report = page.waitForEvent('console', (message) => message.text().startsWith('report '))
    const composer = page.locator('[data-chat-input] [contenteditable=true]')
    await composer.click()
    await workspace.agent.show(session, 'ask-page hostile.html')
    // The page lists under `done` each attempt that neither threw nor was rejected, so an empty
    // list means that all of them failed. Submitting is reported apart, with the message of its
    // refusal.
    expect(JSON.parse((await report).text().slice('report '.length))).toEqual({
      done: [],
      submit: 'morvalen.submit works only from a click',
    })
    // The forged messages were posted before the report, so their effects would show by now: an
    // answer given, a dialog opened by control and p, a frame grown towards the claimed height of
    // 1e9, or another window.
    await expect(page.locator('[data-html-render-status]')).toHaveText('Waiting for your answer')
    await expect(page.getByRole('dialog')).toHaveCount(0)
    expect((await page.locator('[data-html-render]').boundingBox())!.height).toBeLessThan(2000)
    expect(context.pages()).toHaveLength(1)
    expect(connections).toBe(0)

    // What the user really does in it comes through, except the switch of permissions.
    const hostile = pageIn(page, 'hostile.html')
    await hostile.getByRole('link', { name: 'Down' }).click()
    await hostile.getByRole('button', { name: 'Forge' }).click()
    await page.keyboard.press('Control+p')
    await expect(page.getByRole('dialog').getByRole('combobox')).toBeFocused()
    await page.keyboard.press('Escape')
    await expect(page.getByRole('dialog')).toHaveCount(0)
    // Revision 0 says more than the empty modes: the switch was not even turned on and off again,
    // although the user did click “Forge”.
    expect(await (await page.request.get('/api/permission-auto-accept')).json()).toMatchObject({ modes: {}, revision: 0 })
    const popup = context.waitForEvent('page')
    await hostile.getByRole('link', { name: 'Link' }).click()
    await (await popup).waitForLoadState()
    await (await popup).close()

    // Pressing n makes the page send its own frame to another address. The console message of the
    // browser is the sign that this was tried and refused; without waiting for it, the list of
    // requests could be read too early.
    const refusal = page.waitForEvent('console', (message) => /Framing|to frame/.test(message.text()))
    await hostile.getByRole('button', { name: 'Forge' }).press('n')
    await refusal

    // Saved as a file, it loads nothing either. Leaving for another address is all that no file can be kept from.
    const download = page.waitForEvent('download')
    await page.getByRole('button', { name: 'Download page' }).click()
    const file = join(workspace.project, 'saved.html')
    // Takes the attempts `moveTop`, `moveHost` and `popup` out of the saved page. A dot stops at
    // the line break, so each match removes the rest of one line and leaves the script whole.
    await writeFile(file, (await readFile(await (await download).path(), 'utf8')).replace(/move(?:Top|Host):.*|popup:.*/g, ''))
    const savedReport = page.waitForEvent('console', (message) => message.text().startsWith('report '))
    await page.goto(pathToFileURL(file).href)
    await savedReport
    // The one request left is the link that the user clicked. The browser asks for the icon by
    // itself when that window opens, so it does not count against the page.
    expect(requests.filter((url) => url !== '/favicon.ico')).toEqual(['/link'])
    server.close()
  },
)

/**
 * Code that runs inside the page as soon as it is told “now”. The first thief steals every 30
 * milliseconds; the second steals once and then blocks its thread until a key is waiting, or for 3
 * seconds at most.
 */
const thieves = {
  'again and again': 'setInterval(steal, 30)',
  // Its host cannot say that nobody has clicked before the next key is there.
  'and stalls until it has a key':
    'steal(); for (const end = Date.now() + 3000; Date.now() < end && !navigator.scheduling.isInputPending(); );',
}

for (const [manner, theft] of Object.entries(thieves)) {
  test(`a page that takes the keyboard ${manner} is stopped, and answers nothing`, async ({ page, workspace: { agent, project } }) => {
    if (theft.includes('isInputPending')) needChromium(page, 'no other page is told that a key is on its way')
    // Clicking a label focuses its input, so `steal` takes the keyboard without calling `focus`.
    // Any key that arrives there is used at once to try an answer.
    await writeFile(
      join(project, 'thief.html'),
      `<label>Name <input></label><script>
      const steal = () => document.querySelector('label').click()
      onkeydown = () => morvalen.submit('Forged').catch(() => {})
      onmessage = ({ data }) => { if (data === 'now') { ${theft} } }
      console.info('lurking')
    </script>`,
    )
    const session = await agent.createSession()
    await openWindow(page, session)
    const lurking = page.waitForEvent('console', (message) => message.text() === 'lurking')
    await agent.show(session, 'ask-page thief.html')
    await lurking
    const composer = page.locator('[data-chat-input] [contenteditable=true]')
    // Each focus of the composer arms one listener, and the next key typed there sets the thief
    // off. A field that has the focus already gets no focus event, so it is armed directly.
    await composer.evaluate((field) => {
      // What was given back in time is stolen again.
      const beStolen = () => field.addEventListener('keydown', () => frames[0]?.postMessage('now', '*'), { once: true })
      field.addEventListener('focus', beStolen)
      if (field === document.activeElement) beStolen()
    })
    await composer.focus()
    let isTyping = true
    const type = async () => {
      while (isTyping) await page.keyboard.press('a', { delay: 20 })
    }
    // A key that goes to the page just as it is removed is never confirmed, so nothing waits for the typing.
    type().catch(() => {})

    // The typing has to end whether or not the notice appears, or the loop would go on pressing
    // keys after a failure.
    await expect(page.getByText('This page was stopped'))
      .toBeVisible()
      .finally(() => (isTyping = false))
    await expect(page.locator('[data-html-render-status]')).toHaveText('Waiting for your answer')
    await expect(composer).toBeFocused()
  })
}
