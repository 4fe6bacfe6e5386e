import { useContext } from 'react'
import { fileStatSchema } from '../../contract/files'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { decodeAddress } from '../../lib/decode-address'
import { resolvePath } from '../../lib/paths'
import { RuntimeApisContext } from '../../runtime/apis'
import { getRuntimeKey } from '../../runtime/endpoint'
import { runtimeFetch } from '../../runtime/request'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { expandHomePath, useDirectoryStore } from '../../sessions/directories/directory-store'
import type { SurfaceOptions } from '../canvas/surface'
import { findTerminalFolder } from '../sessions/terminal-calls'

/** In milliseconds. Long enough to press what is under the pointer; commands make and remove files all the time. */
const rememberedFor = 1_000

const known = new Map<string, { answer: Promise<unknown>; askedAt: number }>()

/** For the files that the output of a terminal names: they open where those open that an answer names. */
export function useOutputFiles(directory: string, terminalId: string | null): Required<Pick<SurfaceOptions, 'findFile' | 'onFileActivate'>> {
  const editor = useContext(RuntimeApisContext)?.editor
  const panelDirectory = useChatDirectory() ?? directory
  return {
    async findFile(name, toldFolder) {
      const folder = toldFolder ?? (terminalId && (await remember(terminalId, () => findTerminalFolder(terminalId))))
      for (const path of possiblePaths(name, [folder || directory, directory])) {
        if (await remember(`${panelDirectory}\0${path}`, () => isFile(path, panelDirectory))) return path
      }
      return null
    },
    onFileActivate({ path, line, column }) {
      if (editor) return void editor.openFile(path, line, column)
      openFileToUse(panelDirectory, path, { line, column })
    },
  }
}

/** Programs that run in another folder than the shell often name files from the folder where it began. */
function possiblePaths(name: string, folders: string[]): Set<string> {
  // Programs may put the machine's name into it.
  const [scheme] = /^file:(?:\/\/[^/]*)?(?=\/)/.exec(name) ?? []
  const plainName = scheme ? decodeAddress(name.slice(scheme.length)) : name
  const path = expandHomePath(plainName, useDirectoryStore.getState().homeDirectory)
  // "a/" and "b/" are git's names for the two sides of a change.
  const names = /^[ab]\/./.test(path) ? [path, path.slice(2)] : [path]
  return new Set(names.flatMap((each) => folders.map((folder) => resolvePath(folder, each))))
}

/** What can't be answered is not there. */
function remember<Answer>(question: string, ask: () => Promise<Answer>): Promise<Answer | null> {
  for (const [key, { askedAt }] of known) if (Date.now() - askedAt > rememberedFor) known.delete(key)
  const key = `${getRuntimeKey()}\0${question}`
  const answer = (known.get(key)?.answer as Promise<Answer> | undefined) ?? ask().catch(() => null)
  if (!known.has(key)) known.set(key, { answer, askedAt: Date.now() })
  return answer
}

async function isFile(path: string, directory: string): Promise<boolean> {
  const response = await runtimeFetch('/api/fs/stat', { query: { path, directory, optional: 'true' }, cache: 'no-store' })
  return response.ok && fileStatSchema.parse(await response.json()).isFile
}
