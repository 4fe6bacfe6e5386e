import type { Page } from '@playwright/test'
import { PublishedOpenCode } from '../server/opencode/test-published/published-opencode'
import { chatOf } from './composer'
import { expect, openWindow, startWorkspace, test as base } from './workspace'

// The program with an OpenCode that keeps to what is published, and to nothing more.

const test = base.extend<{ openCode: PublishedOpenCode }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  openCode: async ({}, provide) => {
    const openCode = await new PublishedOpenCode().start()
    await provide(openCode)
    await openCode.stop()
    // Read after the stop, so that the last requests of a test count too.
    expect(openCode.faults, 'requests and answers that the schemas refuse').toEqual([])
  },
  // Naming openCode as a need fixes the order: it starts before the workspace and stops after it.
  workspace: async ({ openCode }, provide) => {
    const workspace = await startWorkspace({ OPENCODE_URL: openCode.address })
    await provide(workspace)
    await workspace.stop()
  },
})

async function openChat(page: Page) {
  await openWindow(page)
  const chat = chatOf(page)
  // Waits for the model, so that the first message has one.
  await expect(chat.card.getByRole('button', { name: /Granite/ })).toBeVisible()
  const question = page.getByRole('dialog', { name: 'Which colour?' })
  const answer = async (colour: string) => {
    await question.getByRole('radio', { name: colour }).click()
    await question.getByRole('button', { name: /Send|Submit/ }).click()
    await expect(page.getByText(`You chose {"colour":"${colour}"}.`)).toBeVisible()
  }
  return { ...chat, question, answer }
}

test('prompts, commands and requests of the agent', async ({ page }) => {
  const chat = await openChat(page)
  await chat.send('Good morning')
  // A count of one also fails when the same text is shown twice.
  await expect(page.getByText('You said: Good morning.')).toHaveCount(1)
  await expect(page.getByText('That is all.')).toHaveCount(1)

  await chat.send('/count to three')
  // The answer has a capital "Count", unlike the typed "/count", so the command was resolved and
  // not sent as plain text.
  await expect(page.getByText('You said: Count to three.')).toHaveCount(1)

  await page.keyboard.type('!make')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Shell Command make' }).click()
  await expect(page.getByText('ran make')).toBeVisible()
  await chat.field.press('Escape')

  await chat.send('Ask for permission')
  await page.getByRole('button', { name: 'Allow once' }).click()
  await expect(page.getByText('The answer was once.')).toBeVisible()

  await chat.send('Ask a question')
  await chat.answer('Blue')
  // Four of the sent messages end with these words: the greeting, the command, the permission and
  // the question. The shell run adds none.
  await expect(page.getByText('That is all.')).toHaveCount(4)
})

test('undo, fork, archive, and an OpenCode that starts again in the midst of its work', async ({ page, openCode, expectedErrors }) => {
  test.slow()
  const chat = await openChat(page)
  await chat.send('Begin')
  await expect(page.getByText('You said: Begin.')).toHaveCount(1)
  await chat.send('Ask a question')
  await chat.answer('Blue')

  await chat.send('/undo ')
  // Undo takes back the question with its answer, and its text returns to the field for editing.
  await expect(chat.field).toHaveText('Ask a question')
  await expect(page.getByText('You chose')).toHaveCount(0)
  await chat.send('Something else')
  await expect(page.getByText('You said: Something else.')).toHaveCount(1)

  await chat.send('/fork Another way')
  await expect(page.getByText('You said: Another way.')).toHaveCount(1)

  await chat.send('One more question')
  await expect(chat.question).toBeVisible()
  const row = page.locator('[data-session-row-main]', { hasText: '(fork)' })
  await row.focus()
  await page.keyboard.press('Delete')
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
  await expect(row).toBeHidden()
  // This button takes back the archiving, not a prompt. The question that was open before must
  // still be answerable afterwards.
  await page.getByRole('button', { name: 'Undo' }).click()
  await row.click()
  await chat.answer('Red')

  await chat.send('Wait for me')
  await expect(page.getByText('You said: Wait for me.')).toHaveCount(1)
  expectedErrors.push(/50\d/)
  await openCode.stop()
  await openCode.start()
  // The restart cut an answer short. Without this wait, the next message could meet a session that
  // still counts as busy.
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeHidden()
  await chat.send('Are you back?')
  await expect(page.getByText('You said: Are you back?')).toHaveCount(1)

  const shown = await chat.prompts.allInnerTexts()
  await page.reload()
  // After a reload the prompts arrive bit by bit, so the list is polled until it equals the one
  // from before.
  await expect.poll(() => chat.prompts.allInnerTexts()).toEqual(shown)
})
