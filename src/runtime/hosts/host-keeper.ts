import { invokeDesktopCommand } from '../desktop-bridge'
import { isDesktopShell, isPhoneShell } from '../platform'

type Access = { url: string; clientToken?: string; requestHeaders?: Record<string, string> }

/** The program around the page keeps the servers that people have saved, and reaches them where a browser's rules would not let it. */
export type HostKeeper = {
  readHosts(): Promise<unknown>
  writeHosts(list: { hosts: unknown[]; defaultHostId: string | null; initialHostChoiceCompleted: boolean }): Promise<unknown>
  /** Token and headers go to nobody but the expected server. */
  probe(request: Access & { expectedServerId?: string }): Promise<unknown>
  signIn(request: Access & { password: string; trustDevice: boolean }): Promise<unknown>
}

/** A browser has only the server that the page comes from. */
export const hasHostKeeper = (): boolean => isDesktopShell() || isPhoneShell()

const desktopKeeper: HostKeeper = {
  readHosts: () => invokeDesktopCommand('desktop_hosts_get'),
  writeHosts: (list) => invokeDesktopCommand('desktop_hosts_set', list),
  probe: (request) => invokeDesktopCommand('desktop_host_probe', request),
  signIn: (request) => invokeDesktopCommand('desktop_remote_password_login', request),
}

/** Only phones need it. */
const loadPhoneKeeper = async () => (await import('./phone-keeper')).phoneKeeper

const latePhoneKeeper: HostKeeper = {
  readHosts: async () => (await loadPhoneKeeper()).readHosts(),
  writeHosts: async (list) => (await loadPhoneKeeper()).writeHosts(list),
  probe: async (request) => (await loadPhoneKeeper()).probe(request),
  signIn: async (request) => (await loadPhoneKeeper()).signIn(request),
}

/** In a browser whatever it is asked for rejects. */
export const hostKeeper = (): HostKeeper => (isPhoneShell() ? latePhoneKeeper : desktopKeeper)
