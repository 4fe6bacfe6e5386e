import { outerVariables } from '../../processes/outer-variables'
import { runProgram } from '../../processes/run-program'

export type SshResult = Awaited<ReturnType<typeof runSsh>>

/** Runs one of ssh's programs. None of them may ask anything. */
export function runSsh(program: 'ssh' | 'ssh-keygen', args: readonly string[], longest = 10_000) {
  return runProgram(program, args, { longest, env: { ...outerVariables(), SSH_ASKPASS_REQUIRE: 'never', LC_ALL: 'C.UTF-8' } })
}

/** For a command line that a shell reads. */
export function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}
