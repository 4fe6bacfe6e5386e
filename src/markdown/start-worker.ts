import { isVSCodeWebView } from '../runtime/platform'

/** By script, the object that a worker began with. */
const objectAddresses = new Map<string, string>()

export async function startWorker(scriptAddress: string, name: string): Promise<Worker> {
  const address = isVSCodeWebView() ? (objectAddresses.get(scriptAddress) ?? (await createScriptObject(scriptAddress))) : scriptAddress
  try {
    return new Worker(address, { type: 'module', name })
  } catch (error) {
    if (objectAddresses.delete(scriptAddress)) URL.revokeObjectURL(address)
    throw error
  }
}

/** An editor's web view starts workers from objects only. The script still finds its parts, because it keeps its address. */
async function createScriptObject(scriptAddress: string): Promise<string> {
  const address = new URL(scriptAddress, location.href).href
  const response = await fetch(address)
  if (!response.ok) throw new Error(`The script of a worker was answered with status ${response.status}.`)
  const object = URL.createObjectURL(new Blob([`import ${JSON.stringify(address)}`], { type: 'text/javascript' }))
  objectAddresses.set(scriptAddress, object)
  return object
}
