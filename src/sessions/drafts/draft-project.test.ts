/*
 * Checks which project a new session names, given its selected project, its folder and the active
 * project.
 */
import { expect, test } from 'vitest'
import { emptyDraft, type NewSessionDraft } from '../session-ui-store'
import { selectDraftProject } from './draft-project'

/**
 * The active project is second on purpose: falling back to the first of the list would fail the
 * row about it.
 */
const projects = [
  { id: 'first', path: '/first' },
  { id: 'active', path: '/active' },
]

test.each<[rule: string, draft: Partial<NewSessionDraft>, project: string | undefined]>([
  ['the chosen project', { selectedProjectId: 'first', directoryOverride: '/trees/fix' }, 'first'],
  ['the active project where nobody has chosen', {}, 'active'],
  ['no other project once its own is closed', { selectedProjectId: 'closed', directoryOverride: '/closed' }, undefined],
  ['the project around a closed one', { selectedProjectId: 'closed', directoryOverride: '/first/closed' }, 'first'],
])('a new session names %s', (_rule, draft, project) => {
  // Null becomes undefined through the optional access, which is what the row without a project
  // expects.
  expect(selectDraftProject({ ...emptyDraft, target: 'project', ...draft }, projects, 'active')?.id).toBe(project)
})
