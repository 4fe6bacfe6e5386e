import { useEffect, useState } from 'react'
import { opencodeClient } from '../../../runtime/opencode/client'

const firstDelay = 400
const longestDelay = 3200
/** A server may write for days. */
const longestOutput = 256 * 1024

/** The end of what a shell has written, control characters and all, asked for again and again while `enabled`. */
export function useBackgroundShellOutput(shellId: string, directory: string | undefined, enabled: boolean): string {
  const [output, setOutput] = useState('')
  useEffect(() => {
    if (!enabled || !directory) return undefined
    let isWanted = true
    let timer: ReturnType<typeof setTimeout> | undefined
    let cursor: number | undefined
    let delay = firstDelay

    async function poll(): Promise<void> {
      const chunk = await opencodeClient.readShellOutput(shellId, directory, cursor).catch(() => null)
      if (!isWanted) return
      if (chunk) {
        if (cursor === undefined) setOutput(chunk.skipped ? fromNextLine(chunk.output) : chunk.output)
        else if (chunk.output) setOutput((before) => keepEnd(before + chunk.output))
        delay = cursor === undefined || chunk.output ? firstDelay : Math.min(longestDelay, delay * 2)
        cursor = chunk.cursor
      }
      timer = setTimeout(() => void poll(), delay)
    }
    void poll()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [shellId, directory, enabled])
  return output
}

function fromNextLine(text: string): string {
  return text.includes('\n') ? text.slice(text.indexOf('\n') + 1) : ''
}

/** Cuts much and seldom: between the cuts the text only grows, which is cheap to show. */
function keepEnd(text: string): string {
  if (text.length <= longestOutput) return text
  const end = text.slice(-longestOutput / 2)
  return fromNextLine(end) || end
}
