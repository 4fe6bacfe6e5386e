/*
 * Checks which addresses count as inside the workspace, by the message of the rejection.
 */
import { expect, test } from 'vitest'
import { setActiveRuntimeApis } from '../../runtime/apis'
import { loadWorkspaceImage } from './workspace-images'

// At 1e9 bytes each file exceeds the limit of 26,214,400, so an accepted path stops before any
// download.
setActiveRuntimeApis({ files: { statFile: async () => ({ isFile: true, size: 1e9 }) } } as never)

const outside = 'Image path is outside the active workspace'
const found = 'Image is too large'

test.each([
  ['a%20b.png?v=1', found],
  ['file:///C:/code/a.png', found],
  ['../secret.png', outside],
  ['file:///C:/other/a.png', outside],
  ['', outside],
])('"%s" in the editor: %s', async (source, message) => {
  await expect(loadWorkspaceImage(source, 'C:/code')).rejects.toThrow(message)
})
