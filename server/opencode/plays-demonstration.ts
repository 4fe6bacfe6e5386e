import type { Services } from '../services'

/** Whether what answers, or is about to, is the demonstration agent. */
export function playsDemonstration({ environment, openCode }: Pick<Services, 'environment' | 'openCode'>): boolean {
  return environment.openCodeUrl === null && !openCode.state().history?.lastOpenCodeLaunchDiagnostics?.binary
}
