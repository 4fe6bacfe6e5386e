/** The JSON object that a model was asked for, without the words or fences it puts around it. Undefined when there is none. */
export function readJsonReply(text: string): unknown {
  try {
    return JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1))
  } catch {
    return undefined
  }
}
