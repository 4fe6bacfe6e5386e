import { stripVTControlCharacters } from 'node:util'

export type Log = {
  info(room: string, message: string): void
  warn(room: string, message: string, error?: unknown): void
}

/** Writes to the terminal. Callers pass no addresses with tokens, no headers and no contents. */
export const terminalLog: Log = {
  info: (room, message) => console.log(plain(`${time()} ${room}: ${message}`)),
  warn: (room, message, error) => console.warn(plain(`${time()} ${room}: ${message}${describe(error)}`)),
}

/** Agents and programs have their say here, too. In a terminal some letters are orders, as to fill the clipboard. */
function plain(text: string): string {
  return stripVTControlCharacters(text).replace(/[^\P{Cc}\n\t]/gu, '')
}

function time(): string {
  return new Date().toTimeString().slice(0, 8)
}

function describe(error: unknown): string {
  if (error === undefined) return ''
  if (!(error instanceof Error)) return `: ${String(error)}`
  return `\n  ${error.stack ?? error.message}${error.cause === undefined ? '' : `\n  because${describe(error.cause)}`}`
}
