import { createMessageId } from '../../lib/message-id'
import { assertRuntimeUnchanged, type ClientCore } from './client-core'
import { convertRunningShell } from './conversion/convert-records'
import { toSyntheticMetadata } from './conversion/synthetic-metadata'
import { runOpenCodeOperation } from './errors'
import type { RunningShell } from './records'
import { buildShellsStoppedNote, buildSubagentStoppedNote, type StopNote } from './tool-calls/stop-notes'

type Directory = string | null | undefined

export type ShellOutputWindow = {
  output: string
  /** Where the next read goes on. */
  cursor: number
  /** Older output was left out. */
  skipped: boolean
}

export type ShellToStop = { shellID: string; shellDirectory?: Directory; command: string }

const outputWindow = 64 * 1024

/** Shell commands of the user, and the work of the agent that goes on in the background. */
export function createShellOperations({ clientFor }: ClientCore) {
  /** Tells the agent without waking it. */
  function postNote(sessionID: string, { text, description, metadata }: StopNote, directory: Directory) {
    return runOpenCodeOperation('session.synthetic', () => {
      const message = { sessionID, text, description, metadata: toSyntheticMetadata(metadata), resume: false }
      return clientFor(directory).session.synthetic(message)
    })
  }

  return {
    /** Runs a command of the user in the session. Answers the id of its message. */
    async shellSession({
      runtimeKey,
      sessionId,
      directory,
      command,
      messageId,
    }: {
      runtimeKey?: string
      sessionId: string
      directory?: Directory
      command: string
      messageId?: string
    }): Promise<string> {
      assertRuntimeUnchanged(runtimeKey)
      const id = messageId ?? createMessageId()
      const input = { sessionID: sessionId, id, command }
      await runOpenCodeOperation('session.shell', () => clientFor(directory).session.shell(input))
      return id
    },

    /** Without a cursor the read begins near the end. */
    async readShellOutput(id: string, directory?: Directory, cursor?: number, limit: number = outputWindow): Promise<ShellOutputWindow> {
      const { shell } = clientFor(directory)
      const read = async (from: number) => {
        return (await runOpenCodeOperation('shell.output', () => shell.output({ id, cursor: from, limit }))).data
      }
      // A cursor beyond the end answers the size alone.
      const start = cursor ?? Math.max(0, (await read(Number.MAX_SAFE_INTEGER)).size - limit)
      const answer = await read(start)
      return { output: answer.output, cursor: answer.cursor, skipped: cursor === undefined && start > 0 }
    },

    async listRunningShells(directory?: Directory): Promise<{ directory: string; shells: RunningShell[] }> {
      const { location, data } = await runOpenCodeOperation('shell.list', () => clientFor(directory).shell.list())
      const shells = data.flatMap((shell) => convertRunningShell(shell) ?? [])
      return { directory: location?.directory ?? directory ?? '', shells }
    },

    /** For a command of the user. The agent is not told: it sees in the session how the command ended. */
    async stopShell(id: string, directory?: Directory): Promise<void> {
      await runOpenCodeOperation('shell.remove', () => clientFor(directory).shell.remove({ id }))
    },

    async stopBackgroundShells({
      sessionID,
      sessionDirectory,
      shells,
    }: {
      sessionID: string
      sessionDirectory?: Directory
      shells: ShellToStop[]
    }): Promise<void> {
      await postNote(sessionID, buildShellsStoppedNote(shells, Date.now()), sessionDirectory)
      const removals = await Promise.allSettled(
        shells.map(({ shellID, shellDirectory }) => {
          return runOpenCodeOperation('shell.remove', () => clientFor(shellDirectory).shell.remove({ id: shellID }))
        }),
      )
      const failed = removals.find((removal) => removal.status === 'rejected')
      if (failed) throw failed.reason
    },

    async stopSubagent({
      sessionID,
      directory,
      childSessionID,
      description,
    }: {
      sessionID: string
      directory?: Directory
      childSessionID: string
      description?: string
    }): Promise<void> {
      await postNote(sessionID, buildSubagentStoppedNote(childSessionID, description), directory)
      await runOpenCodeOperation('session.interrupt', () => clientFor(directory).session.interrupt({ sessionID: childSessionID }))
    },
  }
}
