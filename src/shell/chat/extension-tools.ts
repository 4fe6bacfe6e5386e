import { create } from 'zustand'

/** How calls of a tool show that an extension has brought along. */
export type ExtensionTool = { title: string; iconSrc?: string }

/** By the name under which the agent knows the tool. */
export const useExtensionTools = create<Readonly<Record<string, ExtensionTool>>>()(() => ({}))

/** Answers how to take them out again. */
export function enterExtensionTools(tools: Readonly<Record<string, ExtensionTool>>): () => void {
  useExtensionTools.setState(tools)
  return () =>
    useExtensionTools.setState(
      (entered) => Object.fromEntries(Object.entries(entered).filter(([name, tool]) => tools[name] !== tool)),
      true,
    )
}
