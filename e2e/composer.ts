import { expect, type Locator, type Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Agent } from './prompt'
import { openWindow } from './workspace'

type Clipboard = { text?: string; images?: string[]; files?: [name: string, bytes: number[]][] }

/** The field is looked up last: the full editor may take its place at any moment. */
export async function handOver(field: Locator, type: 'paste' | 'drop', what: Clipboard): Promise<void> {
  const data = await field.page().evaluateHandle(async ({ text, images = [], files = [] }) => {
    const transfer = new DataTransfer()
    if (text) transfer.setData('text/plain', text)
    const canvas = new OffscreenCanvas(24, 24)
    canvas.getContext('2d')?.fillRect(4, 4, 16, 16)
    const picture = await canvas.convertToBlob()
    for (const name of images) transfer.items.add(new File([picture], name, { type: 'image/png' }))
    for (const [name, bytes] of files) transfer.items.add(new File([Uint8Array.from(bytes)], name))
    return transfer
  }, what)
  // The field may be replaced by its full editor between being found and being handed something.
  await expect
    .poll(() =>
      field.evaluate(
        (element, [event, transfer]) => {
          const init = { bubbles: true, cancelable: true }
          if (!element.isConnected) return false
          const handing = event === 'paste' ? new ClipboardEvent(event, init) : new DragEvent(event, { ...init, dataTransfer: transfer })
          // Firefox takes no data for a paste that a script begins.
          if (event === 'paste') Object.defineProperty(handing, 'clipboardData', { value: transfer })
          element.dispatchEvent(handing)
          return true
        },
        [type, data] as const,
      ),
    )
    .toBe(true)
}

/** The composer and the chat around it, as a user finds them. */
export function chatOf(page: Page | Locator) {
  const card = page.getByRole('region', { name: 'Composer' })
  const field = card.getByRole('textbox')
  return {
    card,
    field,
    prompts: page.getByRole('article', { name: 'You', exact: true }),
    queue: card.getByRole('group', { name: 'Queued messages' }),
    attachments: card.getByRole('list', { name: 'Attachments' }).getByRole('listitem'),
    paste: (what: Clipboard) => handOver(field, 'paste', what),
    drop: (images: string[]) => handOver(field, 'drop', { images }),
    /** Until then there is no model to send to. A phone shows it to whoever writes. */
    ready: () => expect(card.getByRole('button', { name: /Instant|Steady/, includeHidden: true })).toBeAttached(),
    expectEmpty: () => expect(field.locator('.cm-placeholder')).toBeVisible(),
    async send(text: string, key = 'Enter') {
      await field.fill(text)
      await field.press(key)
    },
  }
}

export type Chat = ReturnType<typeof chatOf>

/** Presses one of the buttons of a message by its key: under the mouse it may move away while an answer grows. */
export async function pressOnMessage(message: Locator, name: string): Promise<void> {
  await message.getByRole('button', { name }).press('Enter')
}

/** Opens the window, at a session or at a draft, and waits until a message can be sent. */
export async function openChat(page: Page, sessionId?: string): Promise<Chat> {
  await openWindow(page, sessionId)
  const chat = chatOf(page)
  await chat.ready()
  return chat
}

/** Opens a new session in which the agent is at work for longer than any test lasts. */
export async function openBusyChat(page: Page, agent: Agent): Promise<{ chat: Chat; session: string }> {
  const session = await agent.createSession({ title: 'Busy', model: 'steady' })
  await agent.show(session, 'stream seconds=120 rate=2')
  const chat = await openChat(page, session)
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeVisible()
  return { chat, session }
}

/** The prompts that a session holds, as the agent has them. */
export async function readPrompts({ client }: Agent, sessionID: string) {
  const { data } = await client.message.list({ sessionID, order: 'asc' })
  return data.filter((message) => message.type === 'user')
}

export async function readPromptTexts(agent: Agent, sessionID: string): Promise<string[]> {
  return (await readPrompts(agent, sessionID)).map(({ text }) => text)
}

/** The session that the window's address names. */
export async function shownSession(page: Page, unlike?: string): Promise<string> {
  const read = () => new URL(page.url()).searchParams.get('session')
  await expect.poll(() => read() !== null && read() !== unlike).toBe(true)
  return read()!
}

/** A chat whose half-written message names a file that was never committed. */
export async function nameNewFile(page: Page, project: string): Promise<Chat> {
  await writeFile(join(project, 'today.md'), 'New today\n')
  const chat = await openChat(page)
  await chat.field.pressSequentially('Improve @today')
  await page.getByRole('option', { name: 'today.md' }).click()
  return chat
}
