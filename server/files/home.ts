/*
 * Tells where the home folder and the chat folders lie, and makes a folder or switches the
 * workspace to one. Both calls run within fileCall, so a refusal by the operating system reaches
 * the caller as a described failure.
 */
import type { Hono } from 'hono'
import { homedir } from 'node:os'
import { type FilesystemHomeAnswer, type WorkingDirectoryAnswer, workingDirectoryRequestSchema } from '../../src/contract/files'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { fileCall } from './file-failures'
import { readPath, resolveLinks, writePath } from './paths'
import { refuseUnlessFolder } from './searched-folder'
import { legacyChatsRoot, type Workspace } from './workspace'
import { makeFolder } from './writing'

export function enterHomeCalls(http: Hono, workspace: Workspace): void {
  http.get(
    '/api/fs/home',
    fileCall(async () =>
      answerJson({
        home: writePath(homedir()),
        chatsRoot: writePath(workspace.chatsRoot),
        canonicalChatsRoot: writePath(await resolveLinks(workspace.chatsRoot)),
        canonicalLegacyChatsRoot: writePath(await resolveLinks(legacyChatsRoot())),
      } satisfies FilesystemHomeAnswer),
    ),
  )

  http.post(
    '/api/morvalen/directory',
    fileCall(async (context) => {
      const { path: named, create } = await readBody(context.req.raw, workingDirectoryRequestSchema)
      const path = readPath(named)
      // Making a folder leaves the current directory as it was; switching to it takes a second
      // call without `create`.
      if (create) await makeFolder(path)
      else {
        // Must come before the switch: when it throws, the workspace keeps the directory it had.
        await refuseUnlessFolder(path)
        workspace.setCurrentDirectory(path)
      }
      return answerJson({ success: true, path: writePath(path), restarted: false } satisfies WorkingDirectoryAnswer)
    }),
  )
}
