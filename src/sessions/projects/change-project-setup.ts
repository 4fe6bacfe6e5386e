import { projectSetupSchema, type ProjectSetup } from '../../contract/project-setup'
import { oneAtATime } from '../../lib/in-turn'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { projectSetupAddress, readProjectSetup, writeProjectSetup, type SetupProject, type SetupWrite } from './project-setup'

const inTurn = oneAtATime()

/**
 * Lists are saved whole. So changes run one after the other, and each is planned on what the server holds by then: other windows
 * change it, and so does whatever comes with the repository. Writes run in the order of the plan. Answers the setup afterwards.
 */
export function changeProjectSetup(project: SetupProject, plan: (setup: ProjectSetup) => readonly SetupWrite[]): Promise<ProjectSetup> {
  const runtime = captureRuntime()
  return inTurn(async () => {
    runtime.assertCurrent()
    for (const step of plan(await readProjectSetup(project))) {
      runtime.assertCurrent()
      await writeProjectSetup(project, step)
    }
    runtime.assertCurrent()
    return readProjectSetup(project)
  })
}

/** From now on the user is asked again. */
export async function withdrawSharedProjectTrust(project: SetupProject): Promise<void> {
  await callServer(`${projectSetupAddress(project)}/trust`, projectSetupSchema, { method: 'DELETE' })
}
