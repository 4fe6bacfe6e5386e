/** Of a new item that isn't created yet: the folder of the project that its scope "project" means, as that was shown when it was chosen. */
export type ForProject = { projectPath?: string }
