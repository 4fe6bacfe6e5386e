import { z } from 'zod'
import { withCode } from '../lib/error-code'
import { callServer, type ServerCall } from '../runtime/call-server'
import { captureRuntime } from '../runtime/runtime-guard'

type ConfigRequest = ServerCall & { body?: object }

/**
 * One of the server's calls for OpenCode's configuration. It also fails when the window has moved to another server meanwhile.
 * An answer that is not JSON counts as none.
 */
export async function requestConfig(path: string, request?: ConfigRequest): Promise<unknown> {
  const runtime = captureRuntime()
  try {
    return await callServer(path, z.unknown(), request)
  } finally {
    runtime.assertCurrent()
  }
}

/** For calls that answer a list and nothing else. */
export async function requestConfigList<Entry>(path: string, request: ConfigRequest): Promise<Entry[]> {
  const answer = await requestConfig(path, request)
  if (!Array.isArray(answer)) throw withCode(new Error(`${path} did not return a list`), 'unusable-answer')
  return answer
}
