/*
 * Checks which notices the notifier raises when tool calls and steps end. The tests feed it
 * made-up transitions and compare everything the listener has collected since the start of the
 * test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ToolPart } from '../../runtime/opencode/records'
import { type FileChangeNotice, fileChangeNotifier, onFileChanges } from './file-change-notices'

let notices: FileChangeNotice[]
let stop: () => void
beforeEach(() => {
  notices = []
  stop = onFileChanges((notice) => notices.push(notice))
})
// Listeners live as long as the module, so one left behind would go on collecting in the next
// test.
afterEach(() => stop())

function call(tool: string, status: 'running' | 'completed', files: object[] = [], input: object = {}): ToolPart {
  const state = { status, input, metadata: { files }, time: { start: 1, end: 2 }, output: '' }
  return { id: 'p', sessionID: 's', messageID: 'm', callID: 'c', type: 'tool', tool, state } as ToolPart
}

const finish = (tool: string, files?: object[], input?: object) => {
  // The trailing slash is on purpose: the notices must name the folder without it.
  fileChangeNotifier.toolTransition('/project/', call(tool, 'running'), call(tool, 'completed', files, input))
}

test.each([
  ['an edit', 'edit', [{ file: 'src/a.ts' }], ['/project/src/a.ts']],
  ['a move, with the old place', 'patch', [{ file: 'a.ts', movePath: 'b.ts' }], ['/project/b.ts', '/project/a.ts']],
  ['only files of the folder', 'patch', [{ file: '/elsewhere/a' }, { file: '/project/b' }], ['/project/b']],
])('names the files of %s, once', (_name, tool, files, paths) => {
  finish(tool, files)
  // A call that had already ended must not raise a second notice.
  fileChangeNotifier.toolTransition('/project', call(tool, 'completed', files), call(tool, 'completed', files))
  expect(notices).toEqual([{ directory: '/project', paths }])
})

test('what a command changed is known at the end of the step, what a search changed is nothing', () => {
  // A search is known to change nothing, so it does not mark the session, and the step's files are
  // ignored.
  finish('grep')
  fileChangeNotifier.stepCompleted('/project', 's', ['ignored.ts'])
  finish('bash')
  expect(notices).toEqual([])
  fileChangeNotifier.stepCompleted('/project', 's', ['a.ts'])
  // An unknown tool may have changed anything. As the step names no files either, the notice comes
  // without paths.
  finish('an_extension_tool')
  fileChangeNotifier.stepCompleted('/project', 's', undefined)
  expect(notices).toEqual([{ directory: '/project', paths: ['/project/a.ts'] }, { directory: '/project' }])
})
