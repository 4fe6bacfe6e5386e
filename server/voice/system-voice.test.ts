/*
 * Checks the system's voices without needing any installed. Shell scripts named like the real
 * programs are put first on the PATH; they print a fixed list, or write their arguments and input
 * where the sound should go. The tests name the platform themselves, so they run the same on each
 * Unix-like system.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { sayRequest } from '../../src/contract/voice'
import { listSystemVoices, speakWithSystemVoice } from './system-voice'

let folder: string

/** Programs that list their voices, and write what they were told in place of a sound. */
async function writeProgram(name: string, listArgument: string, list: string, fileFlag: string): Promise<void> {
  const path = join(folder, name)
  // The arguments are collected before the loop, because `shift` drops them on the way to the
  // file's name. The quotes around END keep the shell from changing the list.
  await writeFile(
    path,
    `#!/bin/sh
case " $* " in *" ${listArgument} "*) cat <<'END'
${list}
END
exit;; esac
said="$*: $(cat)"
while [ "$1" != "${fileFlag}" ]; do shift; done
printf %s "$said" > "$2"
`,
  )
  // A new file can't be executed without this.
  await chmod(path, 0o755)
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-programs-'))
  // The old PATH stays behind the folder, as the scripts need `cat`.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  await writeProgram(
    'say',
    '-v ?',
    `Eddy (German (Germany)) de_DE    # Hallo! Ich heiße Eddy.
Samantha            en_US    # Hello! My name is Samantha.`,
    '-o',
  )
  // The heading and the voice under `mb/` are there to be left out of the result.
  await writeProgram(
    'espeak-ng',
    '--voices',
    `Pty Language       Age/Gender VoiceName          File                 Other Languages
 5  de              --/M      German             gmw/de
 6  de              --/F      german-mbrola-1    mb/mb-de1
 2  en-gb           --/M      English_(Great_Britain) gmw/en               (en 2)`,
    '-w',
  )
})

afterAll(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true })
})

it.each<[NodeJS.Platform, { name: string; locale: string }[]]>([
  [
    'darwin',
    [
      { name: 'Eddy (German (Germany))', locale: 'de-DE' },
      { name: 'Samantha', locale: 'en-US' },
    ],
  ],
  [
    'linux',
    [
      { name: 'de', locale: 'de' },
      { name: 'en-gb', locale: 'en-gb' },
    ],
  ],
  ['aix', []],
])('lists the voices that speak on %s', async (platform, voices) => {
  expect(await listSystemVoices(platform)).toEqual(voices)
})

it.each<NodeJS.Platform>(['darwin', 'linux'])(
  'gives the text to the program of %s as text, never as a part of its command',
  async (platform) => {
    // Begins like an option and holds a command, quotes and a semicolon, each of which a shell
    // would act on.
    const text = '-o $(touch owned) "quoted"; all of it'
    const sound = String(await speakWithSystemVoice(text, 'Samantha', new AbortController().signal, platform))
    // The script writes a colon between its arguments and its input, so this ending shows that the
    // text came in as input.
    expect(sound.endsWith(`: ${text}`)).toBe(true)
    expect(sound).toContain('-v Samantha ')
  },
)

// An option, a path, a zero byte and nothing at all: the request is refused before a program could
// get them.
it.each(['-w', '../voice', 'en\0', ''])('takes no %j for the name of a voice', (voice) => {
  expect(sayRequest.safeParse({ text: 'x', voice }).success).toBe(false)
})

it('says so where nothing can speak', async () => {
  await expect(speakWithSystemVoice('x', 'Samantha', new AbortController().signal, 'aix')).rejects.toThrow('has no voices')
})
