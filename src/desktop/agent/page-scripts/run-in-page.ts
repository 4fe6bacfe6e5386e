import { createPageTools, type PageTools } from './page-tools'

/** The text of a script that does this in a page, and whose value is what came of it. */
export function writePageScript<Parameters extends object>(
  action: (tools: PageTools, parameters: Parameters) => unknown,
  parameters: Parameters,
): string {
  return `(${action})((${createPageTools})(), ${JSON.stringify(parameters)})`
}
