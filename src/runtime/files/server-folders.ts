import { z } from 'zod'
import { type FilesystemHomeAnswer, filesystemHomeSchema } from '../../contract/files'
import { callServer } from '../call-server'
import { getDesktopHomeDirectory } from '../desktop-bridge'
import { getRuntimeKey } from '../endpoint'

/** Several parts of a starting window ask for it, one after the other. */
let toldHome: { runtimeKey: string; home: string } | null = null

/** What has to be known of the server's disk before any project is open. */
export const serverFolders = {
  /** Never rejects; null when the server doesn't say. */
  async getHome(): Promise<string | null> {
    const runtimeKey = getRuntimeKey()
    const known = !runtimeKey || runtimeKey === 'local' ? getDesktopHomeDirectory() : null
    if (known) return known
    if (toldHome?.runtimeKey === runtimeKey) return toldHome.home
    try {
      return (await callServer('/api/fs/home', filesystemHomeSchema.pick({ home: true }))).home || null
    } catch (error) {
      console.warn('Failed to resolve filesystem home directory:', error)
      return null
    }
  },

  /** With the folders that chats lie in. */
  async getHomeInfo(): Promise<FilesystemHomeAnswer> {
    const runtimeKey = getRuntimeKey()
    const info = await callServer('/api/fs/home', filesystemHomeSchema)
    toldHome = { runtimeKey, home: info.home }
    return info
  },

  /** Makes the folder of a new project, anywhere on the disk. */
  async createProject(path: string): Promise<void> {
    await callServer('/api/morvalen/directory', z.unknown(), { method: 'POST', body: { path, create: true } })
  },
}
