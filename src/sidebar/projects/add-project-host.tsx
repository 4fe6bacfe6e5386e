/*
 * Shows the dialog for adding a project while the shared store holds a request, and clears the
 * request when the dialog closes, fails to load or the runtime endpoint changes.
 */
import { useEffect } from 'react'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { LateDialog } from '../../ui/late-view'
import { closeAddProjectDialog, useAddProjectRequest } from '../../shell/add-project-request'

/**
 * Stands outside the component so that each render passes the same function.
 */
const loadDialog = () => import('./directory-explorer-dialog').then((module) => module.DirectoryExplorerDialog)

export function AddProjectHost() {
  const request = useAddProjectRequest((state) => state.request)
  // The next server has other folders.
  useEffect(() => onRuntimeEndpointChanged(closeAddProjectDialog), [])
  return (
    request && (
      <LateDialog
        load={loadDialog}
        props={{ initialMode: request.mode, onClosed: closeAddProjectDialog }}
        onFailure={closeAddProjectDialog}
      />
    )
  )
}
