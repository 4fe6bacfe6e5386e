import { readdirSync, readFileSync } from 'node:fs'

/**
 * Ends what a service has started in a group of its own, which would go on without it. Such programs still have the variable that only
 * this service was given. Only Linux tells everybody's variables.
 */
export function endEscaped(variable: string, signal: NodeJS.Signals): void {
  if (process.platform !== 'linux') return
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue
    try {
      if (readFileSync(`/proc/${name}/environ`, 'utf8').split('\0').includes(variable)) process.kill(Number(name), signal)
    } catch {
      // The process has ended meanwhile, or belongs to somebody else.
    }
  }
}
