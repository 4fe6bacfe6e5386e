/*
 * Builds a tool call for tests, with an empty folder and small substitutes for kernel and run.
 * What a tool asks, reports or adds to the session lands in arrays that the test reads, while
 * interrupt and sendToBackground play the part of the user. The substitutes are cast to the full
 * types, so a tool that needs more of them compiles and fails only when it runs.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { Kernel, Metadata, Run } from '../kernel'
import type { ToolCall } from './tool'

/** A tool call in an empty folder. Everything is allowed, and noted in `asked`. */
export type TestCall = ToolCall & {
  asked: string[]
  reports: Metadata[]
  /** What was added to the session afterwards. */
  notes: { text: string; metadata?: Metadata }[]
  interrupt(): void
  sendToBackground(): void
}

export async function newTestCall(): Promise<TestCall> {
  // The temporary folder may lie behind a symbolic link, as on macOS; resolving it keeps paths
  // comparable with those that programs report.
  const directory = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-tool-')))
  onTestFinished(() => rm(directory, { recursive: true, force: true, maxRetries: 5 }))
  const controller = new AbortController()
  const backgroundListeners = new Set<() => void>()
  const asked: string[] = []
  const reports: Metadata[] = []
  const notes: TestCall['notes'] = []
  const kernel = {
    dataDirectory: join(directory, '.agent-data'),
    publish: () => {},
    sessions: {
      environment: () => ({}),
      synthetic: async (_: string, note: TestCall['notes'][number]) => String(notes.push(note)),
    },
  } as unknown as Kernel
  const run = {
    kernel,
    sessionID: 'ses_test',
    onBackground(listener: () => void) {
      backgroundListeners.add(listener)
      return () => backgroundListeners.delete(listener)
    },
  } as unknown as Run
  return {
    run,
    directory,
    asked,
    reports,
    notes,
    signal: controller.signal,
    messageID: 'msg_test',
    callID: 'call_test',
    environment: {},
    report: (metadata) => void reports.push(metadata),
    allow: async ({ action, resources }) => void asked.push(`${action} ${resources.join(', ')}`),
    // throwIfAborted throws this very error, so tests can match its message.
    interrupt: () => controller.abort(new Error('interrupted')),
    sendToBackground: () => backgroundListeners.forEach((listener) => listener()),
  }
}
