import { createContext, Script } from 'node:vm'
import type { Metadata } from '../kernel'
import { keepWholeOutput, limitOutput } from './output-limit'
import { ToolFailure, type Tool } from './tool'

type InnerCall = { tool: string; status: 'running' | 'completed' | 'error'; input: Metadata }
type InnerTools = Record<string, Tool<never>>

const longestBlocking = 5000

/**
 * Runs a script that calls other tools: `const text = await tools.read({ path: 'README.md' })`. What it returns is the
 * output. The scripts come with the agent; the separate context keeps them tidy, it is no prison.
 */
export function createExecute(innerTools: InnerTools): Tool<{ code: string }> {
  return async ({ code }, call) => {
    const calls: InnerCall[] = []
    const update = () => call.report({ calls: structuredClone(calls) })
    const callTool = async (name: string, input: Metadata) => {
      call.signal.throwIfAborted()
      const entry: InnerCall = { tool: name, status: 'running', input }
      calls.push(entry)
      update()
      try {
        const result = await innerTools[name]!(input as never, { ...call, report: () => {} })
        entry.status = 'completed'
        return result.text
      } catch (error) {
        entry.status = 'error'
        throw error
      } finally {
        update()
      }
    }
    const tools = Object.fromEntries(Object.keys(innerTools).map((name) => [name, (input: Metadata) => callTool(name, input)]))

    const interrupted = new Promise<never>((_, reject) => {
      call.signal.addEventListener('abort', () => reject(call.signal.reason), { once: true })
    })
    interrupted.catch(() => {})
    try {
      const script = new Script(`(async () => {\n${code}\n})()`, { filename: 'script.js' })
      const value: unknown = await Promise.race([script.runInContext(createContext({ tools }), { timeout: longestBlocking }), interrupted])
      const text = typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? 'The script returned nothing.')
      const { text: shown, leftOut } = limitOutput(text, 'start')
      const metadata: Metadata = { calls }
      if (leftOut > 0) metadata.truncated = { outputPath: await keepWholeOutput(call.run.kernel, call.callID, text) }
      return { text: shown, metadata }
    } catch (error) {
      call.signal.throwIfAborted()
      // Errors of the script's own context are no instances of our Error.
      const { message } = Object(error) as { message?: unknown }
      throw new ToolFailure(`The script failed: ${String(message ?? error)}`, 'execute.failed', { metadata: { calls } })
    }
  }
}
