/*
 * Checks that starting on another item replaces the one given to an unsent draft before, but
 * leaves alone what was linked directly.
 */
import { expect, test } from 'vitest'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { giveToNewSession } from './give-to-new-session'
import { linkLinearIssues } from './link-items'

test('a second item doesn’t join the first one in a session that was never begun, and what the user attached stays', () => {
  const draft = { directory: '/harbor', sessionKey: 'draft' }
  const issue = (identifier: string) =>
    ({ workspaceId: 'one', identifier, title: 'Crane', url: `https://linear.test/${identifier}` }) as Parameters<
      typeof linkLinearIssues
    >[1][number]
  // Linked without `giveToNewSession`, so it lacks the `isBeginning` mark, as if the user had
  // attached it.
  linkLinearIssues(draft, [issue('HAR-1')])
  // The first round marks HAR-2 as beginning; the second finds that mark and removes HAR-2 before
  // it links HAR-3.
  for (const name of ['HAR-2', 'HAR-3']) giveToNewSession(draft, (chat) => linkLinearIssues(chat, [issue(name)]))
  expect(
    useContextDraftsStore
      .getState()
      .getDrafts(draft)
      .map(({ fileLabel }) => fileLabel),
  ).toEqual(['HAR-1 Crane', 'HAR-3 Crane'])
})
