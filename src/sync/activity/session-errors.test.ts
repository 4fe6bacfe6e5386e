/*
 * Records errors for two sessions, then reopens the window and imports the store module again,
 * checking that both messages survive and that clearing one session leaves the other's.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

test('why a run failed is still known after a reload, until the next run begins', async () => {
  const browser = createTestBrowser()
  const reload = async () => {
    browser.openWindow()
    const errors = await import('./session-errors')
    // A hook runs only inside a component, so a static render reads it; 'none' marks a session
    // without an error.
    const Reason = ({ id }: { id: string }) => errors.useRecordedSessionError(id)?.error.message ?? 'none'
    return { ...errors, read: () => ['ses_a', 'ses_b'].map((id) => renderToStaticMarkup(createElement(Reason, { id }))) }
  }
  const first = await reload()
  // The time 5 plays no part here: the hook looks up by session id alone.
  for (const id of ['ses_a', 'ses_b'])
    first.recordSessionError(id, '/lab', { name: 'Gone', message: `No model for ${id}`, responseBody: null }, 5)
  const second = await reload()
  expect(second.read()).toEqual(['No model for ses_a', 'No model for ses_b'])
  second.clearRecordedSessionError('ses_a')
  expect((await reload()).read()).toEqual(['none', 'No model for ses_b'])
})
