import { execFile } from 'node:child_process'
import { errorCode } from '../../files/file-failures'
import { outerVariables } from '../../processes/outer-variables'

export type SshResult = { isFine: boolean; output: string; messages: string; isMissing: boolean }

/** Runs one of ssh's programs. None of them may ask anything. */
export function runSsh(program: 'ssh' | 'ssh-keygen', args: readonly string[], longest = 10_000): Promise<SshResult> {
  const env = { ...outerVariables(), SSH_ASKPASS_REQUIRE: 'never', LC_ALL: 'C.UTF-8' }
  return new Promise((resolve) => {
    const child = execFile(program, args, { env, timeout: longest, windowsHide: true }, (error, output, messages) => {
      resolve({ isFine: error === null, output, messages, isMissing: errorCode(error) === 'ENOENT' })
    })
    child.stdin?.on('error', () => {})
    child.stdin?.end()
  })
}

/** For a command line that a shell reads. */
export function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}
