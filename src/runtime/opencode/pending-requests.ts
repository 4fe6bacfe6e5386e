/*
 * Handles the permission requests and forms with which an agent waits for its user. Lists are
 * gathered folder by folder through `listInEach`, with a client scoped to each folder; the other
 * calls concern a single request and use the client for the given directory. Failures reach the
 * caller as rejections, except in `fetchPermission`, which turns them into a state.
 */
import type { FormAnswer, OpenCodeClient, PermissionReply } from '@opencode/client'
import { normalizeCandidatePath } from '../../lib/paths'
import type { ClientCore } from './client-core'
import { runOpenCodeOperation, toOpenCodeApiError } from './errors'
import type { FormRequest, PermissionRequest } from './records'

type Directory = string | null | undefined

/**
 * `unknown` stands for any other failure, a lost connection included, so it doesn't tell that the
 * request is gone.
 */
export type PermissionFetchResult =
  | { state: 'ok'; permission: PermissionRequest }
  /** OpenCode no longer holds the request. */
  | { state: 'resolved' }
  | { state: 'unknown' }

/** What the agent waits for the user to decide or answer. */
export function createPendingRequestOperations({ clientFor, getScopedSdkClient }: ClientCore) {
  // Asks for all folders at once and joins the answers in folder order. One failing folder rejects
  // the whole list; without folders the result is empty and no request is made.
  async function listInEach<Item>(
    operation: string,
    directories: readonly Directory[] | undefined,
    list: (client: OpenCodeClient) => Promise<{ data: Item[] }>,
  ): Promise<Item[]> {
    const answers = await Promise.all(
      uniqueDirectories(directories).map((directory) => {
        return runOpenCodeOperation(operation, () => list(getScopedSdkClient(directory)))
      }),
    )
    return answers.flatMap(({ data }) => data)
  }

  return {
    listPendingPermissions({ directories }: { directories?: readonly Directory[] }): Promise<PermissionRequest[]> {
      return listInEach('permission.request.list', directories, (client) => client.permission.request.list())
    },

    listPendingForms({ directories }: { directories?: readonly Directory[] }): Promise<FormRequest[]> {
      return listInEach('form.list', directories, (client) => client.form.list())
    },

    /** Never fails. */
    async fetchPermission(sessionID: string, requestID: string, directory?: Directory): Promise<PermissionFetchResult> {
      try {
        // The `await` has to stand inside the `try`, or a rejection would bypass the `catch`.
        return { state: 'ok', permission: await clientFor(directory).permission.get({ sessionID, requestID }) }
      } catch (failure) {
        // The call above runs without `runOpenCodeOperation`, so its raw failure is converted here
        // to get at the tag.
        const { tag } = toOpenCodeApiError('permission.get', failure)
        return { state: tag === 'PermissionNotFoundError' ? 'resolved' : 'unknown' }
      }
    },

    async replyToPermission(
      sessionID: string,
      requestID: string,
      decision: PermissionReply,
      { directory, message }: { directory?: Directory; message?: string } = {},
    ): Promise<true> {
      const reply = { sessionID, requestID, decision, message }
      await runOpenCodeOperation('permission.reply', () => clientFor(directory).permission.reply(reply))
      return true
    },

    async replyToForm(sessionID: string, formID: string, answer: FormAnswer, directory?: Directory): Promise<true> {
      await runOpenCodeOperation('session.form.reply', () => clientFor(directory).session.form.reply({ sessionID, formID, answer }))
      return true
    },

    async cancelForm(sessionID: string, formID: string, directory?: Directory): Promise<true> {
      await runOpenCodeOperation('session.form.cancel', () => clientFor(directory).session.form.cancel({ sessionID, formID }))
      return true
    },
  }
}

/** Each folder once, in the order in which they first come. */
function uniqueDirectories(directories: readonly Directory[] = []): string[] {
  // Normalizing comes before the set, so two spellings with the same normal form count once. The
  // `[]` makes `flatMap` drop a directory that has no normal form.
  return [...new Set(directories.flatMap((directory) => normalizeCandidatePath(directory) ?? []))]
}
