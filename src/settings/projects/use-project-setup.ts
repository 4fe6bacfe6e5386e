/*
 * Loads a project's setup, keeps it as state and saves changes to it. The first read starts on
 * mount; later ones come from `reload`, which also follows a failed change. A successful change
 * puts the answer straight into the state, and a counter keeps a slower read from overwriting it.
 */
import { useEffect, useRef, useState } from 'react'
import type { ProjectSetup } from '../../contract/project-setup'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { reportSettingsSaveState } from '../../runtime/settings/settings-record'
import { changeProjectSetup } from '../../sessions/projects/change-project-setup'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { readProjectSetup, type SetupWrite } from '../../sessions/projects/project-setup'
import { toast } from '../../ui/toast'

export type ProjectSetupState = {
  /** Null until it is known. */
  setup: ProjectSetup | null
  hasFailed: boolean
  reload: () => Promise<void>
  /** Answers whether it was saved. A failure is told to the user. */
  change: (plan: (setup: ProjectSetup) => readonly SetupWrite[]) => Promise<boolean>
}

/** For a component that is made anew for each project. */
export function useProjectSetup(project: ProjectRecord): ProjectSetupState {
  const { t } = useI18n()
  const [setup, setSetup] = useState<ProjectSetup | null>(null)
  const [hasFailed, setFailed] = useState(false)
  // Keeps the id and path of the first render and ignores later ones, hence one component per
  // project.
  const [{ id, path }] = useState(project)
  // A ref, because `reload` has to see the current count after its await. If it starts at 0 and a
  // change brings the count to 1 meanwhile, what it read is dropped.
  const changes = useRef(0)
  useEffect(() => void readProjectSetup({ id, path }).then(setSetup, () => setFailed(true)), [id, path])

  const reload = async () => {
    const before = changes.current
    const read = await readProjectSetup({ id, path }).catch(() => null)
    // What a change has answered meanwhile is newer.
    if (read && before === changes.current) setSetup(read)
    setFailed(!read)
  }

  async function change(plan: (setup: ProjectSetup) => readonly SetupWrite[]): Promise<boolean> {
    const runtime = captureRuntime()
    reportSettingsSaveState('saving')
    try {
      const changed = await changeProjectSetup({ id, path }, plan)
      changes.current += 1
      setSetup(changed)
      reportSettingsSaveState('saved')
      return true
    } catch (error) {
      // The runtime has been replaced since the start, so neither the save state nor a message
      // belongs to the present one.
      if (!runtime.isCurrent()) return false
      reportSettingsSaveState('error')
      toast.failure(t('settings.projects.setup.saveFailed'), error)
      void reload()
      return false
    }
  }
  return { setup, hasFailed, reload, change }
}
