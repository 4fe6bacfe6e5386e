import { lazy, Suspense, useEffect } from 'react'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { closeAddProjectDialog, useAddProjectRequest } from './add-project-request'

const DirectoryExplorerDialog = lazy(
  () => import('./directory-explorer-dialog').then((module) => ({ default: module.DirectoryExplorerDialog })),
)

export function AddProjectHost() {
  const request = useAddProjectRequest((state) => state.request)
  // The next server has other folders.
  useEffect(() => onRuntimeEndpointChanged(closeAddProjectDialog), [])
  return request && (
    <Suspense>
      <DirectoryExplorerDialog initialMode={request.mode} onClosed={closeAddProjectDialog} />
    </Suspense>
  )
}
