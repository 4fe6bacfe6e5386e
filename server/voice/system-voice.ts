import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { SystemVoice } from '../../src/contract/voice'
import { runProgram } from '../processes/run-program'
import { makeTemporaryFolder, removeTemporaryFolder } from '../storage/temporary-folder'
import { SpeechFailure } from './speech-service'

// The voices of the machine that this server runs on.

type Engine = {
  program: string
  listArguments: string[]
  /** Finds language and name in a line of the list. A voice without a name is called by its language. */
  voiceLine: RegExp
  speakArguments(voice: string, file: string): string[]
}

const engines: Partial<Record<NodeJS.Platform, Engine>> = {
  darwin: {
    program: 'say',
    listArguments: ['-v', '?'],
    voiceLine: /^(?<name>.+?)\s+(?<language>[a-z]{2,3}[_-]\w+)\s+#/gm,
    speakArguments: (voice, file) => ['-v', voice, '--file-format=WAVE', '--data-format=LEI16@22050', '-o', file, '-f', '-'],
  },
  linux: {
    program: 'espeak-ng',
    listArguments: ['--voices'],
    // Voices that need a program of their own are listed, too, and seldom there.
    voiceLine: /^ *\d+ +(?<language>[\w-]+) +\S+ +\S+ +(?!mb\/|!v\/)\S+/gm,
    speakArguments: (voice, file) => ['-v', voice, '--stdin', '-w', file],
  },
}

const patience = 60_000

/** None where the machine can't speak. */
export async function listSystemVoices(platform = process.platform): Promise<SystemVoice[]> {
  const engine = engines[platform]
  if (!engine) return []
  const list = await runProgram(engine.program, engine.listArguments, { longest: patience })
  if (!list.isFine) return []
  const voices = [...list.output.matchAll(engine.voiceLine)].map(({ groups }): [name: string, locale: string] => {
    const { language = '', name = language } = groups ?? {}
    return [name, language.replace('_', '-')]
  })
  return [...new Map(voices)].map(([name, locale]) => ({ name, locale }))
}

/** A WAVE file. Rejects with a SpeechFailure, unless `signal` ends it. */
export async function speakWithSystemVoice(text: string, voice: string, signal: AbortSignal, platform = process.platform): Promise<Buffer> {
  const engine = engines[platform]
  if (!engine) throw new SpeechFailure('The computer that Morvalen runs on has no voices.', { code: 'speech-voiceless' }, true)
  const folder = await makeTemporaryFolder()
  try {
    const file = join(folder, 'speech.wav')
    const { isFine } = await runProgram(engine.program, engine.speakArguments(voice, file), { input: text, signal, longest: patience })
    if (isFine) return await readFile(file)
    signal.throwIfAborted()
  } finally {
    await removeTemporaryFolder(folder)
  }
  throw new SpeechFailure(`The computer that Morvalen runs on cannot speak: "${engine.program}" failed or is missing.`, {
    code: 'speech-voiceless',
  })
}
