/*
 * Gathers the file calls into two rooms, each a function that enters handlers into the HTTP app it
 * is given. The calls of the first share one workspace; the second holds the preview files alone,
 * so that it can be entered separately.
 */
import type { Room } from '../services'
import { enterHomeCalls } from './home'
import { enterListingCalls } from './listing'
import { enterPreviewCalls, enterPreviewFiles } from './preview'
import { enterReadingCalls } from './reading'
import { enterRevealCall } from './reveal'
import { enterContentSearch } from './search/content-search'
import { enterFindCalls } from './search/find'
import { enterWritingCalls } from './writing'

export const filesRoom: Room = ({ http }, services) => {
  const { workspace } = services
  enterListingCalls(http, workspace)
  enterFindCalls(http, workspace)
  enterContentSearch(http, workspace)
  enterReadingCalls(http, workspace)
  // Takes all services, where the others get just the workspace.
  enterWritingCalls(http, services)
  enterRevealCall(http, workspace)
  enterPreviewCalls(http, workspace)
  enterHomeCalls(http, workspace)
}

/** Stands before the question who calls: frames load these files with nothing but the grant in the address. */
export const previewFilesRoom: Room = ({ http }) => enterPreviewFiles(http)
