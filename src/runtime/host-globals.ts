// What a host (desktop shell, editor, phone shell) puts on the window before any module of the page runs,
// and what the page keeps there for code that can't import a module.
export type HostGlobal =
  | '__MORVALEN_API_BASE_URL__'
  | '__MORVALEN_CLIENT_TOKEN__'
  | '__MORVALEN_LOCAL_ORIGIN__'
  | '__MORVALEN_RUNTIME_HEADERS__'
  | '__MORVALEN_RELAY_HOST_ID__'
  | '__MORVALEN_EXPLICIT_RUNTIME__'
  | '__MORVALEN_RUNTIME_APIS__'
  | '__MORVALEN_SURFACE__'
  | '__MORVALEN_HOST_LANGUAGE__'
  | '__MORVALEN_CSP_NONCE__'
  | '__MORVALEN_DESKTOP__'
  | '__MORVALEN_DESKTOP_SHELL__'
  | '__MORVALEN_DESKTOP_BOOT_OUTCOME__'
  | '__MORVALEN_PLATFORM__'
  | '__MORVALEN_MACOS_MAJOR__'
  | '__MORVALEN_HOME__'
  | '__VSCODE_CONFIG__'
  | '__MORVALEN_EDITOR_HOST__'
  | '__MORVALEN_VSCODE_THEME__'
  | '__MORVALEN_HARDWARE_KEYBOARD__'
  | '__MORVALEN_PUSH_KEY__'
  | '__MORVALEN_APNS_ENV__'
  | '__MORVALEN_STARTUP_TRACE__'
  | '__MORVALEN_STARTUP_TRACE_START__'
  | '__MORVALEN_STAND_INS__'
  | 'Capacitor'

const globals = globalThis as unknown as Partial<Record<HostGlobal, unknown>>

export function readHostGlobal(name: HostGlobal): unknown {
  return globals[name]
}

/** Anything but a text reads as the empty text. */
export function readHostText(name: HostGlobal): string {
  const value = globals[name]
  return typeof value === 'string' ? value.trim() : ''
}

export function writeHostGlobal(name: HostGlobal, value: unknown): void {
  if (value === undefined) delete globals[name]
  else globals[name] = value
}
